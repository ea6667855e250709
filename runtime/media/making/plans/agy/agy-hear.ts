import { join, resolve } from 'node:path';
import { OstrelError } from '../../../../../common/errors.ts';
import type { JsonObject } from '../../../../../common/json.ts';
import type { Account } from '../../../../../common/records/account.ts';
import { secondMs } from '../../../../../common/time/durations.ts';
import type { Services } from '../../../../services.ts';
import type { AgyRun } from './agy-run.ts';

const noAudio = '[no audio]';
const readingTools = ['view_file', 'read_file'];

/** What the Antigravity login hears in a recording, as it came. The CLI knows one login only, so the account is unused. */
export function agyHear(
  services: Services,
  _account: Account,
  { path, extension, system, prompt }: { path: string; extension: string; system: string; prompt: string },
  { signal, timeoutMs = 90 * secondMs }: { signal?: AbortSignal; timeoutMs?: number } = {},
): Promise<string> {
  const name = `recording.${extension.replace(/\W/g, '')}`;
  const task: AgyRun = {
    agent: { name: 'tamsel-scribe', tools: ['view_file'], instructions: system },
    prompt: `Open the audio file ${name} in this folder and listen to it. ${prompt}\nIf you cannot hear it, answer exactly ${noAudio}.`,
    file: { from: path, as: name },
    timeoutMs,
    signal,
    guard: { matcher: readingTools.join('|'), args: (folder) => ({ Path: join(folder, name) }) },
    allows: (tool, parameters, folder) => readingTools.includes(tool) && namesOnly(parameters, folder, name),
  };
  return services.agy.run(task, ({ response, used }) => {
    if (used.length > 0 && !response.includes(noAudio)) return response;
    throw new OstrelError('unavailable', 'Google Antigravity could not hear this recording.');
  });
}

function namesOnly(parameters: JsonObject, folder: string, name: string): boolean {
  const place = (path: string) =>
    process.platform === 'win32' ? resolve(folder, path).toLowerCase() : resolve(folder, path);
  const paths = Object.entries(parameters).filter(([key]) => /path/i.test(key));
  return paths.length > 0 && paths.every(([, path]) => typeof path === 'string' && place(path) === place(name));
}
