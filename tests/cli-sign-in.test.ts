import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { launchRuntime } from './support/runtime.ts';
import { standInPrograms } from './support/stand-in-programs.ts';

const codex = String.raw`[ "$*" = login ] || exit 1
echo "$$ $OPENAI_API_KEY" > "$CODEX_HOME/seen"
printf 'https://evil.example/\n\033[94mhttps://auth.ope' >&2; /bin/sleep 0.02
printf 'nai.com/oauth?state=s3cret\033[0m\n' >&2; exec /bin/sleep 60`;

// The runtime lists a sign-in's processes before it ends them, to spare the person's browser.
const ps = 'exec /bin/ps "$@"';

test("adding a plan runs the CLI's own sign-in, which ends with the runtime", async () => {
  const runtime = await launchRuntime({ env: { PATH: standInPrograms({ codex, ps }), OPENAI_API_KEY: 'made-up' } });
  const { id, state, signInUrl } = await runtime.call('accounts.add', { provider: 'codex' });
  expect([state, signInUrl]).toEqual(['needs_login', 'https://auth.openai.com/oauth?state=s3cret']);
  const seen = readFileSync(join(runtime.data, 'accounts', 'codex', id, 'seen'), 'utf8');
  expect(seen).toMatch(/^\d+ \n$/);

  await runtime.stop();
  expect(() => process.kill(Number(seen), 0)).toThrow('ESRCH');
  expect(JSON.stringify(runtime.log())).not.toContain('s3cret');
  expect(runtime.problems()).toEqual([]);
});
