const AVATAR_PX = 512;

/** The centred square of a picture file as a JPEG data address, scaled down but never up. */
export async function toAvatarDataUrl(file: Blob): Promise<string> {
  // Decoded off the main thread: a photo has tens of megapixels.
  const image = await createImageBitmap(file).catch(() => {
    throw new Error("That file isn't an image we can read");
  });
  try {
    const side = Math.min(image.width, image.height);
    const size = Math.min(AVATAR_PX, side);
    const canvas = Object.assign(document.createElement('canvas'), { width: size, height: size });
    const surface = canvas.getContext('2d');
    if (!surface) throw new Error("Couldn't process the image");
    surface.imageSmoothingQuality = 'high';
    surface.drawImage(image, (image.width - side) / 2, (image.height - side) / 2, side, side, 0, 0, size, size);
    return canvas.toDataURL('image/jpeg', 0.9);
  } finally {
    image.close();
  }
}
