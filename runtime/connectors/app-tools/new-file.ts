// An attachment that is filed among somebody's files: always as a new one, so that filing never costs what was there.
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { systemErrorCode, throwBadRequest } from '../../../common/errors.ts';
import { asText, type JsonObject } from '../../../common/json.ts';
import { isThere } from '../../../machine/files/is-there.ts';
import { writeFileSync } from '../../../machine/files/open-file.ts';
import { realPathWithin, resolveRealPath } from '../../../machine/files/real-path.ts';
import { realPathOfTail, workspacePath } from '../../tools/files/workspace-paths.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { AppTool } from './app-tool.ts';

export function savesFile({ connector, tool }: AppTool): boolean {
  return connector.transport === 'mail' && tool.name === 'save_attachment';
}

/** Where the call files what the app gives. */
export function newFileOf(tool: AppTool, { path }: JsonObject, context: ToolContext): string | undefined {
  return savesFile(tool) && path ? workspacePath(context, asText(path)) : undefined;
}

export function newFileRefusal(context: ToolContext, { path }: JsonObject): string | undefined {
  if (!path) return undefined;
  const { data, workspace } = context.services.paths;
  const target = workspacePath(context, asText(path));
  const real = resolveRealPath(target);
  // The app obeys what lies there, and nobody has read what an attachment says.
  if (realPathWithin(resolveRealPath(data), real) && !realPathWithin(resolveRealPath(workspace), real))
    return `${target} lies in the app's own data folder, where no attachment goes.`;
  return attempt(() => isThere(target)) ? takenText(target) : undefined;
}

export function writeNewFile(path: string, bytes: Buffer): void {
  const real = realPathOfTail(path);
  mkdirSync(dirname(real), { recursive: true });
  try {
    writeFileSync(real, bytes, { flag: 'wx' });
  } catch (error) {
    if (systemErrorCode(error) !== 'EEXIST') throw error;
    throwBadRequest(takenText(path));
  }
}

function takenText(path: string): string {
  return `${path} is there already: I choose a name that is free.`;
}
