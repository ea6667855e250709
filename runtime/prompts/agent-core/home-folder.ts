import { statSync } from 'node:fs';
import { resolve } from 'node:path';
import { OstrelError } from '../../../common/errors.ts';

export const homeMax = 1024;

export function isHomeText(text: string): boolean {
  return text.length <= homeMax && !/[\u0000-\u001f\u007f]/.test(text);
}

/** The absolute folder of a home project; nothing for a blank text. A relative path starts in the workspace. */
export function resolveHomeFolder(input: string, workspace: string): string | undefined {
  const text = input.trim();
  if (!text) return undefined;
  if (!isHomeText(text)) refuse(`a folder path of at most ${homeMax} characters on one line`);
  if (/^[~%$]/.test(text)) refuse('give the folder as an absolute path (~, %VAR% and $VAR are not expanded)');
  const folder = resolve(workspace, text);
  if (/^[\\/]{2}/.test(folder)) refuse('a network folder cannot be a home project');
  if (!statusOf(folder).isDirectory()) refuse('this is a file, not a folder');
  return folder;
}

function statusOf(folder: string) {
  try {
    return statSync(folder);
  } catch {
    return refuse('this folder does not exist on this PC');
  }
}

function refuse(reason: string): never {
  throw new OstrelError('bad_request', `home: ${reason}.`);
}
