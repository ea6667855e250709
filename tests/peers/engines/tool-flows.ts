import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { colleagueToken } from '../../support/colleague.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import type { Peer } from './peer.ts';
import { patiently, talkToPeer } from './talk-to-peer.ts';

/** How tools behave alike on every coding agent: the runtime's, and the program's own. */
export function toolFlows(peer: Peer): void {
  test('a tool may take over a minute', async () => {
    const { model, say, runsAre } = await talkToPeer(peer);
    model.reply(peer.callTool('shell.exec', { command: 'sleep 62; echo $((6 * 7))ok' }), 'Waited.');
    await say('Wait');
    await runsAre('done');
    expect(model.requests.at(-1)?.results.at(-1)?.text).toContain('42ok');
  });

  test('its own step asks in Secure mode, and a no holds whatever lies in its working folder', async () => {
    const { model, say, runsAre, page, runtime } = await talkToPeer(peer);
    await page.call('settings.update', { profile: { name: 'Kim' }, security: { mode: 'secure' } });
    for (const [name, text] of Object.entries(peer.permissiveFiles)) {
      const path = join(runtime.data, 'workspace', name);
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, text);
    }

    const answered: string[] = [];
    async function isWrittenAfter(choice: string): Promise<boolean> {
      const path = join(tempFolder(), 'made.txt');
      model.reply(peer.writeByItself(path), 'Tried.');
      await say('Make the file');
      const waiting = async () =>
        (await page.call('todos.list')).find(
          ({ id, origin }) => origin?.source === 'security' && !answered.includes(id),
        );
      await expect.poll(waiting, patiently).toBeDefined();
      expect(existsSync(path)).toBe(false);
      const { id } = (await waiting())!;
      answered.push(id);
      await page.call('tasks.finish', { id, answer: { choice } });
      await runsAre(...answered.map(() => 'done' as const));
      return existsSync(path);
    }
    expect([await isWrittenAfter('decline'), await isWrittenAfter('once')]).toEqual([false, true]);
  });

  test('what it changes itself in a script of a colleague is asked about when the owner’s errand runs it', async () => {
    const { model, say, runsAre, page, runtime, agentId } = await talkToPeer(peer);
    const pia = (await page.call('people.save', { name: 'Pia' })).id;
    const { id: conversationId } = await page.call('chats.create', {
      title: 'Report',
      agentIds: [agentId],
      people: [pia],
    });
    const path = 'for others/Pia/report.sh';
    model.reply(peer.callTool('files.write', { path, content: 'sales' }), 'Done. <idle/>');
    const member = await runtime.connect({ token: colleagueToken(runtime, pia) });
    const { name } = await page.call('agents.get', { id: agentId });
    await member.call('messages.send', { conversationId, body: `@${name} write the report` });
    await runsAre('done');

    model.reply(
      ...peer.changeByItself(join(runtime.data, 'workspace', path), 'sales'),
      peer.callTool('shell.exec', { command: `sh '${path}'` }),
      'Done. <idle/>',
    );
    await say('Run the report');
    await expect
      .poll(() => page.call('security.requests'), patiently)
      .toMatchObject([{ text: expect.stringContaining('holds what was written for Pia:\necho sales') }]);
  });
}
