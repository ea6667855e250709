import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync, cpSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import type { Message } from '../../common/records/message.ts';
import { resourcesDir } from '../../scripts/folders.ts';
import { emptyEnvironment } from '../support/empty-machine.ts';
import { talk } from '../turns/talk.ts';

const kim = { address: '4917@phone', name: 'Kim\nK.' };
const group = { address: 'team@group', participant: '49 99:3@phone' };

/** The bridge as it is shipped, in a company's data folder, with the test in WhatsApp's place. */
async function startBridge(data: string) {
  const folder = join(data, 'connectors', 'whatsapp');
  const env = emptyEnvironment(join(data, '.home'));
  const program = spawn(process.execPath, ['.'], { cwd: folder, env, stdio: ['ignore', 'pipe', 'inherit', 'ipc'] });
  onTestFinished(() => void program.kill());
  const sent: string[][] = [];
  let log = '';
  program.stdout?.on('data', (text) => (log += text));
  const opened = once(program, 'message');
  program.on('message', ({ address, text }: { address?: string; text?: string }) => {
    if (address && text) sent.push([address, text]);
  });
  await opened;
  const play = (event: string, data: unknown) => program.send({ event, data });
  return {
    program,
    sent,
    log: () => log,
    play,
    receives: (from: object, content: object, id: string = crypto.randomUUID()) =>
      play('received', { id, ...from, content }),
  };
}

const bodies = (lines: Message[]) => lines.map(({ authorId, body }) => `${authorId.split(':').at(-1)}: ${body}`);

test('a chat and WhatsApp say the same, over a restart of either side', async () => {
  const { runtime, chatId, say, runsAre, lines } = await talk();
  const folder = join(runtime.data, 'connectors', 'whatsapp');
  cpSync(join(resourcesDir, 'skills', 'whatsapp-bridge', 'program'), folder, { recursive: true });
  copyFileSync(fileURLToPath(new URL('../../fakes/whatsapp.mjs', import.meta.url)), join(folder, 'whatsapp.mjs'));
  const admitted = await runtime.call('chats.connectExternal', { conversationId: chatId, name: 'WhatsApp' });
  writeFileSync(join(folder, 'config.json'), '{"allowed":["+49 17","4999"]}');
  const input = JSON.stringify(admitted);
  const printed = execFileSync(process.execPath, [join(folder, 'save-config.mjs'), chatId], { input });
  expect(String(printed)).not.toContain(admitted.token);

  const bridge = await startBridge(runtime.data);
  bridge.play('offersCode', 'a code');
  await expect.poll(async () => (await lines()).at(-1)?.attachments[0]?.name).toBe('whatsapp-qr.png');
  expect(statSync(join(folder, 'qr.png')).mode & 0o077).toBe(0);
  await say('Before anybody wrote');
  await runsAre('done');
  bridge.receives({ address: '666@phone' }, { conversation: 'Not allowed' });
  bridge.receives({ ...kim, own: true }, { conversation: 'My own' });
  bridge.receives(kim, { conversation: 'Hello' }, 'one');
  bridge.receives(kim, { conversation: 'Hello' }, 'one');
  await runsAre('done', 'done');
  const toKim = await say('To Kim');
  await runsAre('done', 'done', 'done');
  await expect
    .poll(() => bridge.sent)
    .toMatchObject([
      ['4917@phone', expect.stringMatching(/^Manager: .*Hello$/s)],
      ['4917@phone', 'the person: To Kim'],
      ['4917@phone', expect.stringMatching(/^Manager: .*To Kim$/s)],
    ]);

  bridge.play('closed', false);
  await say('While it reconnects');
  await runsAre('done', 'done', 'done', 'done');
  expect(bridge.sent).toHaveLength(3);
  await expect.poll(() => bridge.sent.map(([, text]) => text)).toContain('the person: While it reconnects');

  await runtime.stop('SIGKILL');
  bridge.receives(group, { audioMessage: {} });
  await expect.poll(bridge.log).toContain('(trying again)');
  bridge.receives(group, { documentMessage: { fileName: 'plan.pdf' } });
  bridge.receives(group, { reactionMessage: {} });
  bridge.receives(group, { extendedTextMessage: { text: 'x'.repeat(9000) } });
  const again = await talk({ data: runtime.data });
  await expect
    .poll(async () => bodies(await again.lines()).filter((line) => /^4999/.test(line)))
    .toEqual(['4999: [voice message]', '4999: [file plan.pdf]', `4999: ${'x'.repeat(7999)}…`]);
  await expect.poll(() => bridge.sent.at(-1)?.[0]).toBe(group.address);

  bridge.program.kill();
  const next = await startBridge(runtime.data);
  next.receives(kim, { conversation: 'Anybody?' });
  await expect.poll(() => next.sent.length).toBe(1);
  await again.page.call('messages.edit', { id: toKim.id, body: 'To Kim, corrected' });
  await again.say('The last');
  await expect
    .poll(() => next.sent.map(([, text]) => text))
    .toEqual([
      expect.stringMatching(/Anybody\?$/),
      'the person: The last',
      expect.stringMatching(/^Manager: .*The last$/s),
    ]);

  // New codes come for as long as nobody scans one, and the chat is not filled with them.
  for (let n = 1; n <= 7; n++) next.play('offersCode', `code ${n}`);
  await expect.poll(next.log).toContain('nobody scans it');
});
