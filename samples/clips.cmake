# The clips of the sample book, made by ffmpeg from its pictures and a few formulas.

find_program(FFMPEG_PROGRAM ffmpeg REQUIRED)
set(ffmpeg ${FFMPEG_PROGRAM} -v error -nostdin -y)
set(planets ${CMAKE_CURRENT_SOURCE_DIR}/planets)

# Three planets pass before the stars, each with a tone of its own.
set(disc "format=rgba,geq=r='r(X,Y)':g='g(X,Y)':b='b(X,Y)':a='255*clip(80-hypot(X-90,Y-90),0,1)',loop=-1:1")
file(CONFIGURE OUTPUT flight.graph @ONLY CONTENT "
    [0]loop=-1:1,crop=320:240:'t*8':0[sky]; [1]@disc@[earth]; [2]@disc@[mars]; [3]@disc@[jupiter];
    [sky][earth]overlay='70-t*75':30[one]; [one][mars]overlay='370-t*75':10[two]; [two][jupiter]overlay='670-t*75':40;
    aevalsrc='0.2*min(1,2*min(t,8-t))*(sin(2*PI*330*t)*exp(-t*t/4)
        +sin(2*PI*262*t)*exp(-pow(t-4,2)/4)+sin(2*PI*196*t)*exp(-pow(t-8,2)/4))':s=22050")
add_custom_command(OUTPUT flight.avi
    COMMAND ${ffmpeg} -i ${planets}/sky.jpg -i ${planets}/earth.jpg -i ${planets}/mars.jpg -i ${planets}/jupiter.jpg
        -filter_complex_script flight.graph -t 8 -c:v mpeg4 -q:v 3 -c:a pcm_s16le flight.avi
    DEPENDS ${pictures} ${CMAKE_CURRENT_BINARY_DIR}/flight.graph VERBATIM)

# A bell for each of the four inner planets, struck once in each of its years. One of ours takes two seconds.
set(bells "0.15*(sin(2*PI*1047*t)*exp(-12*mod(t,0.482))+sin(2*PI*784*t)*exp(-8*mod(t,1.23))")
string(APPEND bells "+sin(2*PI*523*t)*exp(-5*mod(t,2))+sin(2*PI*330*t)*exp(-3*mod(t,3.762)))")
add_custom_command(OUTPUT years.wav
    COMMAND ${ffmpeg} -f lavfi -i "aevalsrc='${bells}':s=22050" -t 7.2 years.wav VERBATIM)

set(clips flight.avi years.wav)
