# vellumia_library(<target> FOLDERS <folder>... [FILE <NAME.DLL>] [ENTRY <function>] [USES <target>...] [PRIVATE <target>...])
#
# Makes one library of the system out of its folders:
#   <folder>/*.cpp, <folder>/inner/*.cpp   its sources
#   <folder>/exports.def                   what others find in it by name or number at run time
#   <folder>/resources/*.txt               its texts, symbol tables, dialogs ... (tools/resources.cpp tells the format)
#   <folder>/grammar.y                     a parser made by bison
#   tests/<folder>/*.cpp                   its tests, one program for each folder
#
# FILE is the name under which the system loads it, <TARGET>.DLL when left out.
# ENTRY is called when the module is attached and detached.
# Libraries without exports and resources (the platform layer) make no module.

function(vellumia_library target)
    cmake_parse_arguments(arg "" "FILE;ENTRY" "FOLDERS;USES;PRIVATE" ${ARGN})

    set(sources)
    set(exports)
    set(resources)
    set(headers)
    foreach(folder ${arg_FOLDERS})
        file(GLOB found CONFIGURE_DEPENDS ${folder}/*.cpp ${folder}/inner/*.cpp)
        list(APPEND sources ${found})
        file(GLOB found CONFIGURE_DEPENDS ${folder}/exports.def)
        list(APPEND exports ${found})
        if(found)
            file(GLOB found CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR} ${folder}/*.h)
            list(APPEND headers ${found})
        endif()
        file(GLOB found CONFIGURE_DEPENDS ${folder}/resources/*.txt)
        list(APPEND resources ${found})
        file(GLOB found CONFIGURE_DEPENDS ${folder}/grammar.y)
        if(found)
            string(REPLACE "/" "-" name ${folder})
            set(parser ${CMAKE_BINARY_DIR}/generated/${name}-grammar.cpp)
            add_custom_command(OUTPUT ${parser}
                COMMAND bison --warnings=no-conflicts-sr --output=${parser} ${found}
                DEPENDS ${found} VERBATIM)
            list(APPEND sources ${parser})
        endif()
    endforeach()

    if(exports OR resources OR arg_ENTRY)
        vellumia_module(${target} "${arg_FILE}" "${arg_ENTRY}" "${exports}" "${headers}" "${resources}" made)
        list(APPEND sources ${made})
    endif()
    if(NOT sources)
        file(WRITE ${CMAKE_BINARY_DIR}/generated/empty.cpp "")
        set(sources ${CMAKE_BINARY_DIR}/generated/empty.cpp)
    endif()

    add_library(${target} SHARED ${sources})
    target_include_directories(${target} PUBLIC ${CMAKE_SOURCE_DIR})
    target_link_libraries(${target} PUBLIC ${arg_USES} PRIVATE ${arg_PRIVATE})
    # Functions of the same name in two libraries (forwarders) each reach their own.
    target_link_options(${target} PRIVATE -Wl,-Bsymbolic-functions)
    if(CMAKE_BUILD_TYPE STREQUAL Release)
        target_link_options(${target} PRIVATE -Wl,-z,defs)
    endif()

    foreach(folder ${arg_FOLDERS})
        vellumia_tests(${folder} ${target})
    endforeach()
endfunction()

# Writes the source of a module's description: exports, resources, version.
function(vellumia_module target file entry exports headers resources result)
    if(NOT file)
        string(TOUPPER ${target}.DLL file)
    endif()
    set(folder ${CMAKE_BINARY_DIR}/generated)
    set(data ${folder}/${target}-resources.inc)
    add_custom_command(OUTPUT ${data}
        COMMAND resources ${data} ${resources}
        DEPENDS resources ${resources} VERBATIM)

    set(text "// Made by cmake/Library.cmake.\n#include \"platform/module.h\"\n")
    foreach(header ${headers})
        string(APPEND text "#include \"${header}\"\n")
    endforeach()
    if(entry)
        string(APPEND text "int ${entry}(platform::HMODULE, uint32_t reason);\n")
    else()
        set(entry nullptr)
    endif()
    string(APPEND text "\n#include \"${target}-resources.inc\"\n\nnamespace {\n"
        "#define EXPORT(ordinal, name) platform::exportItem<&::name>(ordinal, #name),\n"
        "const std::vector<platform::ExportItem> moduleExports = {\n")
    foreach(export ${exports})
        string(APPEND text "#include \"${export}\"\n")
    endforeach()
    string(APPEND text "};\n#undef EXPORT\n\nconst platform::ModuleInfo module = {\n"
        "    .fileName = \"${file}\",\n    .entry = ${entry},\n    .resources = moduleResources,\n"
        "    .exports = moduleExports,\n    .version = {},\n};\nMODULE(module);\n}\n")
    set(source ${folder}/${target}-module.cpp)
    file(CONFIGURE OUTPUT ${source} CONTENT "${text}" @ONLY)
    set_source_files_properties(${source} PROPERTIES OBJECT_DEPENDS ${data})
    set(${result} ${source} ${data} PARENT_SCOPE)
endfunction()

# Tests of one folder. Programs are made in tests/CMakeLists.txt, when all
# libraries are known: a library may need one above it to run.
function(vellumia_tests folder target)
    set_property(GLOBAL APPEND PROPERTY tested_folders ${folder})
    set_property(GLOBAL APPEND PROPERTY libraries ${target})
endfunction()
