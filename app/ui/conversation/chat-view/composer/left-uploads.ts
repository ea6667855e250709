import { takeLeftUploads } from '../../../data/files/kept-uploads.ts';
import { attachFiles } from './attach-files.ts';

/** What the page was uploading when it ended. */
export function takeUpUploads(): Promise<void> {
  return takeLeftUploads((chatId, file) => void attachFiles(chatId, [file]));
}
