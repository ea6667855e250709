import { errorText } from '../../../../common/errors.ts';
import { reportLimits } from '../../../../common/feedback/feedback-report.ts';
import { newId } from '../../../../common/ids.ts';
import { base64Of } from '../../data/files/base64.ts';
import { maxUploadBytes } from '../../data/files/upload-file.ts';
import { changeFeedback, feedbackDraft, fileBytes, hasPictureRoom } from '../report/feedback-draft.ts';
import { drawn } from '../report/fit-image.ts';
import { fittedSize } from '../report/picture-size.ts';

/** Pictures join as photos, all else as files. Gives the reasons why something was left out. */
export async function addToFeedback(chosen: readonly File[]): Promise<string> {
  const problems: string[] = [];
  for (const file of chosen) {
    const problem = isPictureFile(file) ? await addPicture(file) : await addFile(file);
    if (problem) problems.push(problem);
  }
  return [...new Set(problems)].join(' ');
}

async function addPicture(file: File): Promise<string | undefined> {
  if (!hasPictureRoom(feedbackDraft.peek())) return 'A report carries at most 6 images.';
  const src = await imageFileToDataUrl(file).catch(() => undefined);
  if (!src) return addFile(file);
  const photo = { id: newId('photo'), src, marks: [] };
  changeFeedback({ photos: [...feedbackDraft.peek().photos, photo], onStage: photo.id });
  return undefined;
}

async function addFile(file: File): Promise<string | undefined> {
  const draft = feedbackDraft.peek();
  if (draft.files.length >= reportLimits.files) return 'A report carries at most 4 files.';
  if (fileBytes(draft) + file.size > reportLimits.fileBytes)
    return `${file.name} is too large: files up to 400 KB together.`;
  if (file.size === 0) return `${file.name} is empty.`;
  try {
    const { name, type, size } = file;
    const added = {
      id: newId('file'),
      name: name || 'file',
      mime: type || 'application/octet-stream',
      base64: await base64Of(file),
      size,
    };
    changeFeedback({ files: [...feedbackDraft.peek().files, added] });
    return undefined;
  } catch (error) {
    return errorText(error);
  }
}

const unreadable = 'This image could not be opened. Try a PNG or JPEG.';

function isPictureFile({ type, name }: File): boolean {
  const kinds = 'png|jpe?g|webp|gif|bmp|avif|heic|heif';
  return type ? new RegExp(`^image/(${kinds})$`, 'i').test(type) : new RegExp(`\\.(${kinds})$`, 'i').test(name);
}

/** A picked picture as a data address, no larger than a report needs. */
async function imageFileToDataUrl(file: File): Promise<string> {
  if (file.size > maxUploadBytes) throw new Error(`${file.name} is larger than 20 MB.`);
  const picture = await createImageBitmap(file).catch(() => {
    throw new Error(unreadable);
  });
  try {
    const isPng = /png$/i.test(file.type || file.name);
    return drawn(picture, fittedSize(picture)).toDataURL(isPng ? 'image/png' : 'image/jpeg', 0.9);
  } finally {
    picture.close();
  }
}
