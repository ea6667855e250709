import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { tempFolder } from './temp-folder.ts';

/** A folder of shell scripts, by name. As the whole PATH it keeps every program of this machine out of reach. */
export function standInPrograms(scripts: Record<string, string>): string {
  const folder = tempFolder();
  for (const [name, script] of Object.entries(scripts)) {
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  }
  return folder;
}

/** A Codex that prints its sign-in in coloured pieces, after a foreign address, and then waits. */
export const deviceCodeScript = String.raw`[ "$2" = --device-auth ] || exit 1
cd "$CODEX_HOME"; echo "$*" > args; echo $$ > pid; /usr/bin/env > env
printf 'News: https://evil.example/\nOpen \033[9'; /bin/sleep 0.02
printf '4mhttps://auth.ope'; /bin/sleep 0.02
printf 'nai.com/codex/device\033[0m.\nEnter this one-time code\n  \033[94mAB12-CD3'; /bin/sleep 0.02
printf '45\033[0m\n'; exec /bin/sleep 60`;

/** Starts `fakes/acp-agent.mjs`. */
export const acpAgentScript = `exec '${process.execPath}' '${fileURLToPath(new URL('../../fakes/acp-agent.mjs', import.meta.url))}' "$@"`;
