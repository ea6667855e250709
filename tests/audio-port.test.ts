import { spawn } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { buffer, text } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { LiveVoice } from '../fakes/live-voice/live-voice.ts';
import { hearTones, speakTones } from '../fakes/live-voice/tone-speech.ts';
import { projectDir } from '../scripts/folders.ts';
import { emptyEnvironment } from './support/empty-machine.ts';
import { tempFolder } from './support/temp-folder.ts';
import { talk } from './turns/talk.ts';

const program = join(projectDir, 'runtime/calls/audio-port/outside-program.test-support.mjs');

test('another program speaks with an agent, and none of them keeps the runtime from stopping', async () => {
  // The agent may write into the call what it made of the one before.
  const live = await LiveVoice.start({ reply: (words) => (words.endsWith('?') ? 'At nine.' : undefined) });
  onTestFinished(() => live.close());
  const data = tempFolder();
  const settings = {
    voice: { realtime: 'auto', engine: 'gpt-realtime' },
    routing: { allowPaidFallback: true },
    calls: { audioPort: true },
  };
  writeFileSync(join(data, 'settings.json'), JSON.stringify(settings));
  const { runtime, chatId, lines } = await talk({ data });
  await runtime.call('accounts.add', { provider: 'openai', baseUrl: `${live.baseUrl}/v1`, apiKey: 'made-up-key' });
  await expect
    .poll(async () => (await runtime.call('calls.engines', { conversationId: '' })).auto)
    .toBe('gpt-realtime');

  const { url, token } = await runtime.call('calls.audioPort');
  const speak = (words: string) => {
    const headers = JSON.stringify({ authorization: `Bearer ${token}` });
    const attach = JSON.stringify({ t: 'attach', chatId, source: 'person' });
    const child = spawn(process.execPath, [program, String(url), headers, attach], { env: {} });
    onTestFinished(() => void child.kill('SIGKILL'));
    child.stdin.end(Buffer.concat([speakTones(words, 24_000), new Uint8Array(24_000)]));
    return Promise.all([buffer(child.stdout), text(child.stderr)]);
  };
  const [sound] = await speak('When do we meet?');
  expect(hearTones(sound, 24_000)).toBe('At nine.');
  const spoken = async () => (await lines()).filter(({ meta }) => meta.call && !('lines' in meta.call));
  expect((await spoken()).map(({ body }) => body)).toEqual(['When do we meet?', 'At nine.']);

  const otPipe = (env: object) => {
    const child = spawn(join(data, 'bin', 'ot'), ['call', 'pipe', '--chat', chatId], {
      env: emptyEnvironment(join(data, '.home'), { ...env }),
    });
    onTestFinished(() => void child.kill('SIGKILL'));
    return child;
  };
  expect(await text(otPipe({}).stderr)).toContain('Set TAMSEL_AUDIO_PORT to');
  const pipe = otPipe({ TAMSEL_AUDIO_PORT: `${url}?token=${token}` });
  pipe.stdin.end(Buffer.concat([speakTones('Once more?', 24_000), new Uint8Array(24_000)]));
  const heard: Buffer[] = [];
  pipe.stdout.on('data', (sound) => heard.push(sound));
  await expect.poll(() => hearTones(Buffer.concat(heard), 24_000)).toBe('At nine.');
  pipe.kill();

  const waiting = speak('Wait.');
  await expect.poll(async () => (await spoken()).at(-1)?.body).toBe('Wait.');
  expect(await runtime.stop()).toBe(0);
  expect((await waiting)[1]).toContain('{"t":"ended","reason":"The Audio Port closed."}');
  expect(runtime.log().filter(({ level }) => level === 'error')).toEqual([]);
});
