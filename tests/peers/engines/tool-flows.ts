import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { colleagueToken } from '../../support/colleague.ts';
import type { RuntimeProcess } from '../../support/runtime-process.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import type { Peer } from './peer.ts';
import { patiently, talkToPeer } from './talk-to-peer.ts';

/** Answers the questions of the gate one by one, and counts them. */
function securityQuestions(page: Pick<RuntimeProcess, 'call'>) {
  const answered: string[] = [];
  return async (choice: string, before = () => {}) => {
    const waiting = async () =>
      (await page.call('todos.list')).find(({ id, origin }) => origin?.source === 'security' && !answered.includes(id));
    await expect.poll(waiting, patiently).toBeDefined();
    before();
    const { id } = (await waiting())!;
    await page.call('tasks.finish', { id, answer: { choice } });
    return answered.push(id);
  };
}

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

    const answerNext = securityQuestions(page);
    async function isWrittenAfter(choice: string): Promise<boolean> {
      const path = join(tempFolder(), 'made.txt');
      model.reply(peer.writeByItself(path), 'Tried.');
      await say('Make the file');
      const count = await answerNext(choice, () => expect(existsSync(path)).toBe(false));
      await runsAre(...Array.from({ length: count }, () => 'done' as const));
      return existsSync(path);
    }
    expect([await isWrittenAfter('decline'), await isWrittenAfter('once')]).toEqual([false, true]);
  });

  test('after a no to the first of two steps, the second is made', async () => {
    const { model, say, runsAre, page } = await talkToPeer(peer);
    await page.call('settings.update', { profile: { name: 'Kim' }, security: { mode: 'secure' } });
    const answerNext = securityQuestions(page);
    const paths = [join(tempFolder(), 'first.txt'), join(tempFolder(), 'second.txt')];
    model.reply(paths.flatMap(peer.writeByItself), 'Tried.');
    await say('Make both files');
    await answerNext('decline');
    await answerNext('once');
    await runsAre('done');
    expect(paths.map((path) => existsSync(path))).toEqual([false, true]);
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
