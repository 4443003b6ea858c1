#!/bin/sh
# How the pictures here were made: by ImageMagick, so that no code of ours had a hand in them.
# Six squares of 8 pixels, the last column cut off so that rows need filling up.
set -e
convert -size 8x8 \( xc:red xc:lime xc:blue +append \) \( xc:yellow xc:white xc:black +append \) -append \
    -crop 23x16+0+0 +repage -depth 8 squares.miff
convert squares.miff -type truecolor bmp3:plain.bmp
convert squares.miff -type truecolor bmp2:core.bmp
convert squares.miff -type truecoloralpha bmp:alpha.bmp
convert squares.miff -type truecolor -define bmp:subtype=RGB565 bmp:sixteen.bmp
convert squares.miff -type palette -compress none bmp3:table.bmp
convert squares.miff -type palette -compress rle bmp3:runs.bmp
convert squares.miff plain.gif
convert squares.miff -interlace gif interlaced.gif
convert squares.miff -quality 98 -sampling-factor 1x1 photo.jpg
# In the icons the white square and all beside the squares let the ground through.
convert squares.miff -background white -extent 32x32 -transparent white icon.miff
convert icon.miff -type palettealpha table.ico
convert \( icon.miff -resize 16x16 \) icon.miff -type truecoloralpha sizes.ico
convert icon.miff -scale 256x256 -type truecoloralpha -strip -compress zip large.ico  # holds a PNG
rm squares.miff icon.miff
