import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { asObject, asText, tryParseJson } from '../../../../common/json.ts';
import { readFile } from '../../../../machine/files/open-file.ts';

/** What Gemini CLI keeps of a session, below its folder for the working folder of that session. */
export async function geminiSessionFiles(configDir: string, id: string): Promise<string[]> {
  const root = join(configDir, 'tmp');
  const found = await Promise.all(
    (await namesIn(root)).map(async (project) => {
      const folder = join(root, project);
      const chats = join(folder, 'chats');
      const [log, outputs] = [
        join(folder, 'logs', `session-${id}.jsonl`),
        join(folder, 'tool-outputs', `session-${id}`),
      ];
      // The name of a chat ends with the first part of the id, which another session may share.
      const named = (await namesIn(chats)).filter((name) => name.includes(`-${id.slice(0, 8)}.json`));
      const own = await Promise.all(
        named.map(async (name) => ((await idIn(join(chats, name))) === id ? [join(chats, name)] : [])),
      );
      return [...own.flat(), join(chats, id), log, outputs, join(folder, id)];
    }),
  );
  return found.flat();
}

async function idIn(path: string): Promise<string> {
  const text = await readFile(path, 'utf8').catch(() => '');
  return asText(asObject(tryParseJson(text) ?? tryParseJson(text.split('\n', 1)[0] ?? '')).sessionId);
}

function namesIn(folder: string): Promise<string[]> {
  return readdir(folder).catch(() => []);
}
