import { statSync } from 'node:fs';
import { isAbsolute, resolve } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { OstrelError } from '../../../common/errors.ts';
import { homeMax } from '../../../common/records/agent.ts';
import type { HomeState } from '../../../common/records/agent-folder-info.ts';
import { capitalized } from '../../../common/text/cut-text.ts';
import { pathWithin } from '../../../machine/files/real-path.ts';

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
  const fault = faultOf(folder);
  return fault ? refuse(fault.reason) : folder;
}

export function checkHome(path: string, workspace: string): HomeState {
  const fault = faultOf(path);
  const inWorkspace = !isNetworkFolder(path) && pathWithin(workspace, path);
  if (!fault) return { path, inWorkspace };
  const text = `${capitalized(fault.reason)}. Turns start in the workspace.`;
  return { path, inWorkspace, problem: fault.problem, text };
}

/** Such a path is never touched: on Windows a mere look at it sends the person's login to that host. */
function isNetworkFolder(path: string): boolean {
  return /^[\\/]{2}/.test(path);
}

function faultOf(folder: string): { problem: HomeState['problem']; reason: string } | undefined {
  if (isNetworkFolder(folder)) return { problem: 'refused', reason: 'a network folder cannot be a home project' };
  if (!isAbsolute(folder)) return { problem: 'refused', reason: 'give an absolute folder path' };
  const status = attempt(() => statSync(folder));
  if (!status) return { problem: 'missing', reason: 'this folder does not exist on this PC' };
  return status.isDirectory() ? undefined : { problem: 'refused', reason: 'this is a file, not a folder' };
}

function refuse(reason: string): never {
  throw new OstrelError('bad_request', `home: ${reason}.`);
}
