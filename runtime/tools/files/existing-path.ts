import type { Stats } from 'node:fs';
import { stat } from 'node:fs/promises';
import { OstrelError, systemErrorCode } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { readString } from '../../../common/fields/params.ts';
import { blobIdOfPath } from '../../media/blocks/deliverable-paths.ts';
import type { ToolContext } from '../tool-context.ts';
import { missingFileText, realPathOfTail, workspacePath } from './workspace-paths.ts';

export const pathField = is.field({ type: 'string', minLength: 1, maxLength: 1024 }, readString);

export async function existingPath(context: ToolContext, written = '.'): Promise<{ path: string; stats: Stats }> {
  const path = realPathOfTail(workspacePath(context, written));
  const { files, paths } = context.services;
  const storedId = blobIdOfPath(paths, path);
  // Its bytes may lie on another PC still.
  if (storedId) await files.local(storedId);
  try {
    return { path, stats: await stat(path) };
  } catch (error) {
    if (!['ENOENT', 'ENOTDIR'].includes(systemErrorCode(error) ?? '')) throw error;
    throw new OstrelError('not_found', missingFileText(context, written, path));
  }
}
