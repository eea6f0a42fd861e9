import { uploadRoomFile } from '../../api/room-files';

export interface UploadedImage {
  file: File;
  roomId: string;
  url: string;
}

/**
 * A doc's readers get only images that were uploaded to its own room, and a new doc's room can change after an upload.
 * Answers the text with all of its `images` in `roomId`.
 */
export async function withImagesIn(roomId: string | undefined, content: string, images: UploadedImage[]) {
  let text = content;
  for (const { file, url } of images.filter((image) => image.roomId !== roomId && content.includes(image.url))) {
    if (!roomId) throw new Error('Images need a room. Choose one, or take the images out.');
    const moved = await uploadRoomFile(roomId, file);
    text = text.replaceAll(url, () => moved.url);
  }
  return text;
}
