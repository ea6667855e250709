import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { errorText } from '../../../../../common/errors.ts';
import { standInPrograms } from '../../../../../tests/support/stand-in-programs.ts';
import { tempFolder } from '../../../../../tests/support/temp-folder.ts';
import { testServices } from '../../../../../tests/support/test-services.ts';
import { anAccount } from '../../../../models/accounts/account.test-support.ts';
import { engineCwdDir } from '../../../../storage/data-paths.ts';
import { hearingCompany } from '../../../hearing/hearing.test-support.ts';
import { sample } from '../../../samples.test-support.ts';
import { agyHear } from './agy-hear.ts';

const conversation = '0199aaaa-0000-7000-8000-000000000001';
const print = (line: object) => `echo '${JSON.stringify({ conversation_id: conversation, ...line })}'`;
const step = (tool_name: string, Path: string, error?: string) =>
  print({
    event: 'step_update',
    step_update: { step_type: 'tool', tool_name, state: 'DONE', tool_info: { parameters: { Path }, error } },
  });
const result = (response: string, more = {}) =>
  print({ event: 'result', result: { status: 'SUCCESS', response, ...more } });
const hook = `(cd .agents; sh -c "$(sed 's/.*"command":"\\([^"]*\\)".*/\\1/' hooks.json)" | grep -q recording.wav) || exit 1`;
const listen = step('view_file', 'recording.wav');

test.each([
  [
    'hears, without a key',
    [hook, listen, '[ -z "$GEMINI_API_KEY" -a -s recording.wav ] || exit 1', result('Hello.')],
    'Hello.',
  ],
  ['skips the hook', [listen, result('Hello.')], "did not keep to Tamsel's limits"],
  ['runs a command', [step('run_command', 'recording.wav'), 'exec sleep 600'], 'started something else'],
  ['reads another file', [hook, step('view_file', '../other'), result('Hello.')], 'started something else'],
  ['answers without listening', [result('Hello.')], 'could not hear'],
  ['hears nothing', [hook, listen, result('[no audio]')], 'could not hear'],
  ['meets a limit in its tool', [hook, step('view_file', 'recording.wav', 'HTTP 429'), result('')], 'usage limit'],
  ['is signed out', [result('', { status: 'ERROR', error: 'Please sign in' })], 'asks for a sign-in'],
])('when the CLI %s, nothing of the run stays', async (_, lines, outcome) => {
  const PATH = `${standInPrograms({ agy: lines.join('\n') })}:/usr/bin:/bin`;
  const services = await testServices({}, { PATH, GEMINI_API_KEY: 'made-up' });
  const brain = join(services.outside.home, '.gemini/antigravity-cli/brain', conversation);
  mkdirSync(brain, { recursive: true });
  const path = join(tempFolder(), 'blob');
  writeFileSync(path, sample('sound.wav'));
  const heard = agyHear(services, anAccount(), {
    path,
    extension: 'wav',
    system: 'I transcribe.',
    prompt: 'Write it down.',
  });
  expect(await heard.catch(errorText)).toContain(outcome);
  expect([readdirSync(join(engineCwdDir(services.paths), 'agy')), existsSync(brain)]).toEqual([[], false]);
});

test('a CLI that does not answer in time is ended', async () => {
  const services = await testServices({}, { PATH: standInPrograms({ agy: 'exec /bin/sleep 600' }) });
  const request = { path: 'runtime/media/samples/sound.wav', extension: 'wav', system: '', prompt: '' };
  await expect(agyHear(services, anAccount(), request, { timeoutMs: 50 })).rejects.toThrow(
    'Google Antigravity did not answer within 1 s.',
  );
});

test('the login hears before a paid service is asked, and the service steps in when it fails', async () => {
  const script = ['[ -f recording.wav ] || exit 1', hook, listen, result('“Hello.”')].join('\n');
  const { services, service, record } = await hearingCompany({
    PATH: `${standInPrograms({ agy: script })}:/usr/bin:/bin`,
  });
  const provider = await service();
  services.settings.update({ routing: { stt: 'auto' } });
  services.accounts.save(anAccount({ id: 'google-plan', provider: 'antigravity', auth: 'cli' }));
  await expect.poll(() => services.agy.here()).toBe(true);
  const hear = async (bytes?: Buffer) => services.stt.transcribe({ fileId: (await record(bytes)).id });
  expect([await hear(), provider.posts]).toEqual([{ text: 'Hello.', by: 'listener' }, []]);
  expect(await hear(sample('sound.mp3'))).toEqual({ text: 'Hello there.', by: 'service' });
});
