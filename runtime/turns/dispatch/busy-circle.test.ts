import { expect, test } from 'vitest';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import { testTurns } from '../../../tests/support/test-turns.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';

/** Ben gives Ida a task, she drops it and tells him so, for as long as anybody starts a turn. */
async function circle(work?: string) {
  const company = await testTurns();
  const { services, attempts, pass, ben, ida, heard } = company;
  const direct = openDirectChat(services, ben, ida);
  const notices = heard('notify');
  const play = async (most = 100) => {
    let turns = 0;
    for (; attempts.length > 0 && turns < most; turns++) {
      const turn = await company.next();
      if (work && turns % 20 === 0) await turn.callTool(work, { path: 'a.txt', content: 'x' }, 'work');
      const [task] = services.tasks.repo.openFor(ida);
      const isIda = turn.agentId === ida;
      if (!isIda)
        await turn.callTool('tasks.add', { title: `Ball ${turns}`, for: ida, doneWhen: 'x', quest: 'none' }, 'a');
      else if (task) {
        const drop = { id: task.id, status: 'dropped', result: 'Not mine', quiet: true };
        await turn.callTool('tasks.update', drop, 'd');
      }
      services.clock.advance(minuteMs / 4);
      await turn.end(isIda ? `<chat to="${direct}">Not mine</chat>` : '<idle/>');
      await pass(0);
    }
    return turns;
  };
  const bens = company.chat([ben]);
  company.say(bens, 'Start');
  await pass(0);
  return { ...company, play, notices, bens };
}

test('agents that only keep each other busy rest after a while, until the person writes', async () => {
  const { play, notices, say, bens, pass } = await circle();
  expect(await play()).toBeLessThan(70);
  expect(notices.filter(({ title }) => title.endsWith(' takes a rest'))).toHaveLength(1);
  await pass(hourMs);
  expect(await play()).toBe(0);
  say(bens, 'Go on');
  await pass(0);
  expect(await play(5)).toBe(5);
});

test('agents whose messages and tasks have work behind them do not rest', async () => {
  expect(await (await circle('files.write')).play(64)).toBe(64);
});

test('an agent that does nothing but set itself the next note rests too', async () => {
  const { attempts, next, pass, chat, say, ben } = await testTurns();
  say(chat([ben]), 'Start');
  let turns = 0;
  for (let minutes = 0; minutes < 100; minutes++) {
    await pass(minuteMs);
    if (attempts.length === 0) continue;
    turns++;
    const turn = await next();
    await turn.callTool('tasks.remind', { text: 'Again', at: 'PT1M' }, 'a');
    await turn.end('<idle/>');
  }
  expect(turns).toBeLessThan(40);
});
