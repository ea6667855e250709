const jpegQuality = 0.9;

/** What a video shows now. */
export async function videoFrameJpeg(video: HTMLVideoElement, name: string): Promise<File> {
  const canvas = Object.assign(document.createElement('canvas'), {
    width: video.videoWidth,
    height: video.videoHeight,
  });
  canvas.getContext('2d')?.drawImage(video, 0, 0);
  const picture = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/jpeg', jpegQuality));
  if (!picture) throw new Error('The camera gave no picture.');
  return new File([picture], name, { type: 'image/jpeg' });
}
