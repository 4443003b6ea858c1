# vellumia_library(<target> FOLDERS <folder>... [FILE <NAME.DLL>] [ENTRY <function>] [VERSION <key=text>...]
#                  [RESOURCES <text>...] [USES <target>...] [PRIVATE <target>...] [WITHOUT <folder>...]
#                  [NAMESPACE <name>] [LOADED])
#
# Makes one library of the system out of its folders:
#   <folder>/**/*.cpp                      its sources, in rooms by topic where there are many
#   <folder>/exports.def                   what others find in it by name or number at run time: EXPORT(number, function)
#                                          or EXPORT_AS(number, name, function); number 0 is by name only
#   <folder>/resources/*.txt               its texts, symbol tables, dialogs ... (tools/resources.cpp tells the format)
#   <folder>/grammar.y                     a parser made by bison
#   tests/<folder>/*.cpp                   its tests, one program for each folder
#
# FILE is the name under which the system loads it, <TARGET>.DLL when left out.
# ENTRY is called when the module is attached and detached: int entry(HMODULE module, uint32_t reason).
# VERSION replaces version texts that every library has, or adds to them: "FileDescription=English texts".
# RESOURCES are texts that the build makes.
# WITHOUT names rooms that are libraries of their own.
# NAMESPACE is that of its functions, unless they are global or common/types.h opens it for everybody.
# LOADED: found by name while a program runs; nothing is linked against it.
# Libraries without exports and resources (the platform layer) make no module.

function(vellumia_library target)
    cmake_parse_arguments(arg "LOADED" "FILE;ENTRY;NAMESPACE" "FOLDERS;RESOURCES;USES;PRIVATE;VERSION;WITHOUT" ${ARGN})

    set(sources)
    set(exports)
    set(resources ${arg_RESOURCES})
    set(headers)
    foreach(folder ${arg_FOLDERS})
        file(GLOB_RECURSE found CONFIGURE_DEPENDS ${folder}/*.cpp)
        list(APPEND sources ${found})
        file(GLOB found CONFIGURE_DEPENDS ${folder}/exports.def)
        list(APPEND exports ${found})
        if(found)
            file(GLOB_RECURSE found CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR} ${folder}/*.h)
            list(FILTER found EXCLUDE REGEX "/inner/")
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
    list(REMOVE_DUPLICATES sources)
    foreach(folder ${arg_WITHOUT})
        file(GLOB_RECURSE found ${folder}/*.cpp)
        list(REMOVE_ITEM sources ${found})
    endforeach()

    if(exports OR resources OR arg_ENTRY)
        vellumia_module(${target} "${arg_FILE}" "${arg_ENTRY}" "${exports}" "${headers}" "${resources}" "${arg_VERSION}" made)
        list(APPEND sources ${made})
    endif()
    if(NOT sources)
        file(WRITE ${CMAKE_BINARY_DIR}/generated/empty.cpp "")
        set(sources ${CMAKE_BINARY_DIR}/generated/empty.cpp)
    endif()

    add_library(${target} SHARED ${sources})
    use_standard_header(${target})
    target_include_directories(${target} PUBLIC ${CMAKE_SOURCE_DIR})
    target_link_libraries(${target} PUBLIC ${arg_USES} PRIVATE ${arg_PRIVATE})
    # Functions of the same name in two libraries (forwarders) each reach their own.
    target_link_options(${target} PRIVATE -Wl,-Bsymbolic-functions)
    if(CMAKE_BUILD_TYPE STREQUAL Release)
        target_link_options(${target} PRIVATE -Wl,-z,defs)
    endif()

    if(arg_LOADED)
        set_property(GLOBAL APPEND PROPERTY loaded_libraries ${target})
    else()
        set_property(GLOBAL APPEND PROPERTY libraries ${target})
    endif()
    set_property(GLOBAL APPEND PROPERTY tested_folders ${arg_FOLDERS})
endfunction()

# Writes the source of a module's description: exports, resources, version.
function(vellumia_module target file entry exports headers resources version result)
    if(NOT file)
        string(TOUPPER ${target}.DLL file)
    endif()
    set(folder ${CMAKE_BINARY_DIR}/generated)
    set(data ${folder}/${target}-resources.inc)
    add_custom_command(OUTPUT ${data}
        COMMAND resources ${data} ${resources}
        DEPENDS resources ${resources} VERBATIM)

    # Later texts of the same key win.
    set(version FileVersion=${PROJECT_VERSION} ProductName=${PROJECT_NAME} ProductVersion=${PROJECT_VERSION}
        InternalName=${target} OriginalFilename=${file} ${version})
    set(keys)
    foreach(pair ${version})
        string(REGEX MATCH "^([^=]+)=(.*)$" pair "${pair}")
        set(version_${CMAKE_MATCH_1} "${CMAKE_MATCH_2}")
        list(APPEND keys ${CMAKE_MATCH_1})
    endforeach()
    list(REMOVE_DUPLICATES keys)
    set(versionTexts)
    foreach(key ${keys})
        string(APPEND versionTexts "\n    \"${key}\\0\" \"${version_${key}}\\0\"")
    endforeach()

    set(text "// Made by cmake/Library.cmake.\n#include \"platform/module.h\"\n")
    foreach(header ${headers})
        string(APPEND text "#include \"${header}\"\n")
    endforeach()
    if(entry)
        string(APPEND text "int ${entry}(platform::HMODULE, uint32_t reason);\n")
    else()
        set(entry nullptr)
    endif()
    if(arg_NAMESPACE)
        string(APPEND text "using namespace ${arg_NAMESPACE};\n")
    endif()
    string(APPEND text "\n#include \"${target}-resources.inc\"\n\nnamespace {\n"
        "#define EXPORT(ordinal, name) platform::exportItem<&::name>(ordinal, #name),\n"
        "#define EXPORT_AS(ordinal, name, ...) platform::makeExport(ordinal, #name, __VA_ARGS__),\n"
        "const std::vector<platform::ExportItem> moduleExports = {\n")
    foreach(export ${exports})
        string(APPEND text "#include \"${export}\"\n")
    endforeach()
    string(APPEND text "};\n#undef EXPORT\n#undef EXPORT_AS\n\nconst platform::ModuleInfo module = {\n"
        "    .fileName = \"${file}\",\n    .entry = ${entry},\n    .resources = moduleResources,\n"
        "    .exports = moduleExports,\n};\nMODULE(module);\n\n"
        "[[gnu::used, gnu::section(\".vlversion\")]] const char versionTexts[] =${versionTexts};\n}\n")
    set(source ${folder}/${target}-module.cpp)
    file(CONFIGURE OUTPUT ${source} CONTENT "${text}" @ONLY)
    set_source_files_properties(${source} PROPERTIES OBJECT_DEPENDS ${data})
    set(${result} ${source} ${data} PARENT_SCOPE)
endfunction()
