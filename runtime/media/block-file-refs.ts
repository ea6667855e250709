import { type FileRef, fileRefsIn } from '../../common/blocks/block-file-ids.ts';
import { isFileId } from '../../common/ids.ts';
import { pathInBlock } from './blocks/deliverable-paths.ts';

/** Whether a block names a stored file or a path, which has to be checked or stored before anybody sees the text. */
export function hasFileRefs(text: string): boolean {
  if (!/```|~~~/.test(text)) return false;
  return fileRefsIn(text).some(
    ({ source, fileId }) => fileId !== undefined || isFileId(source) || pathInBlock(source) !== undefined,
  );
}

/** Whether a block still names a file by its path alone. */
export function hasUnstoredFiles(text: string): boolean {
  const isPath = ({ source, fileId }: FileRef) => !fileId && !isFileId(source) && pathInBlock(source) !== undefined;
  return /```|~~~/.test(text) && fileRefsIn(text).some(isPath);
}
