import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import type { OpenWorkEntry } from '../../common/records/activity.ts';
import type { RunItem } from '../../common/records/run.ts';
import { wireNames } from '../../fakes/model-server/model-request.ts';
import { gate } from '../../fakes/model-server/steps.ts';
import { talkToModel } from '../support/talk-to-model.ts';
import { talk } from './talk.ts';

const usage = { input: 10_000, output: 1000 };
/** Three requests at the shipped prices of each wire's model. */
const priceOfWire = { messages: 0.135, responses: 0.0675, chat: 0.0675 };

describe.each(wireNames)('over %s', (wire) => {
  test('a turn with several tool calls is streamed, journalled, priced once and left in the agent’s folder', async () => {
    const { runtime, page, model, say, answers, runs, runsAre, agentId } = await talkToModel(wire);
    const rest = gate();
    model.reply(
      ['With pleasure.', { tool: 'files.write', args: { path: 'note.txt', content: 'Milk' } }, { usage }],
      [{ tool: 'files.read', args: { path: 'note.txt' } }, { tool: 'files.list', args: {} }, { usage }],
      ['It says', rest, ' Milk. <idle/>', { usage }],
    );
    await say('Note the milk');
    const streamed = () => page.events.filter(({ event }) => event.startsWith('message.')).map(({ data }) => data);
    const streaming = { state: 'streaming', body: 'With pleasure.\n\nIt says' };
    await expect.poll(streamed).toContainEqual(expect.objectContaining(streaming));
    rest.open();
    await runsAre('done');

    expect(await answers()).toMatchObject([{ state: 'final', body: 'With pleasure.\n\nIt says Milk.' }]);
    expect(model.requests[2]?.results[0]?.text).toContain('Milk');
    const [run] = await runs();
    expect(run).toMatchObject({ inputTokens: 30_000, modelCalls: 3, costBasis: 'priors', route: { by: 'rules' } });
    expect(await runtime.call('spend.list', {})).toMatchObject([{ agentId, amount: priceOfWire[wire], ref: run?.id }]);
    const items = page.heard<RunItem>('run.item').filter(({ kind, data }) => kind === 'tool_result' || data.commentary);
    expect(items.map(({ name }) => name)).toEqual(['Update', 'files.write', 'files.read', 'files.list']);

    const file = (name: string) => readFileSync(join(runtime.data, 'agents', agentId, name), 'utf8');
    await expect
      .poll(() => file('last-run.md'))
      .toMatch(/Note the milk.*### files\.read.*Result: .*Milk.*It says Milk/s);
    expect(file('last-prompt.md')).toContain(model.requests[0]?.system.slice(0, 500));
    expect(runtime.problems()).toEqual([]);
  });

  test('a line said meanwhile reaches the model in the same turn, and Stop hangs up at once', async () => {
    const { page, model, say, answers, runs, runsAre, chatId, agentId } = await talkToModel(wire);
    const first = gate();
    const write = { tool: 'files.write', args: { path: 'a', content: '' } };
    model.reply(['Red it is.', first, write], ['Blue, then', { hang: true }]);
    await say('Paint it red');
    await model.nextRequest();
    await expect.poll(answers).toHaveLength(1);
    await say('No, blue');
    await expect.poll(() => page.heard<RunItem>('run.item').some(({ data }) => data.steered)).toBe(true);
    first.open();
    const second = await model.nextRequest();
    expect(second).toMatchObject({
      news: expect.stringContaining('No, blue'),
      results: [{ text: expect.stringContaining('Not run') }],
    });

    await expect.poll(answers).toMatchObject([{ body: 'Red it is.' }, { body: 'Blue, then' }]);
    await page.call('runs.cancel', { runId: (await runs())[0]?.id, agentId, chatId });
    await second.closed;
    expect((await answers())[1]).toMatchObject({ state: 'stopped', body: 'Blue, then' });
    // The model never finished a step with the second line, so it gets a turn of its own.
    await runsAre('interrupted', 'done');
  });

  test('after a kill during a command, the command is not run again and the next turn is told', async () => {
    const { runtime, model, say } = await talkToModel(wire);
    const marks = join(runtime.data, 'workspace', 'marks');
    const command = 'echo x >> marks; while kill -0 $PPID; do sleep 0.1; done';
    model.reply({ tool: 'shell.exec', args: { command } }, 'I will check first.');
    await say('Pay the rent');
    await expect.poll(() => existsSync(marks)).toBe(true);
    await runtime.stop('SIGKILL');

    const again = await talk({ data: runtime.data, fake: false });
    await again.runsAre('interrupted', 'done');
    expect(model.requests[1]?.input).toMatch(/shell\.exec: started, verify before repeating/);
    expect(model.requests[1]?.input).toContain('Pay the rent');
    expect(await again.answers()).toMatchObject([{ body: 'I will check first.' }]);
    expect(readFileSync(marks, 'utf8')).toBe('x\n');
  });
});

test('the stop of all work ends the turn, holds over a restart, and what waited goes on after it', async () => {
  const { runtime, page, model, say, runs } = await talkToModel();
  model.reply({ hang: true });
  await say('Work on');
  const request = await model.nextRequest();
  expect(await page.call('work.stop')).toMatchObject({ stopped: true, stoppedRuns: 1, working: false });
  await request.closed;
  expect(await runs()).toMatchObject([{ error: 'All agent work was stopped by the person.' }]);
  await say('Later');
  await runtime.stop('SIGKILL');

  const again = await talk({ data: runtime.data, fake: false });
  expect(await again.page.call('work.stop')).toMatchObject({ stopped: true, stoppedRuns: 1 });
  expect(await again.runs()).toHaveLength(1);
  await again.page.subscribe('system');
  await again.page.call('work.resume');
  await again.runsAre('interrupted', 'done');
  expect(again.page.heard('work.state')[0]).toMatchObject({ stopped: false });
  expect(model.requests[1]?.news).toContain('Later');
});

test('with paid use off nothing more is sent, not even within a turn, until the person allows it', async () => {
  const { page, model, say, answers, runsAre } = await talkToModel();
  const allow = (allowPaidFallback: boolean) => page.call('settings.update', { routing: { allowPaidFallback } });
  const first = gate();
  model.reply([first, { tool: 'files.list', args: {} }], 'Listed.');
  await say('List them');
  await model.nextRequest();
  await allow(false);
  first.open();
  await runsAre('failed');
  const open = () => page.heard<{ open: OpenWorkEntry[] }>('agent.activity').at(-1)?.open;
  await expect.poll(open).toMatchObject([{ held: { cause: 'paid' } }]);
  expect(model.requests).toHaveLength(1);

  await allow(true);
  await runsAre('failed', 'done');
  expect(await answers()).toMatchObject([{ body: 'Listed.' }]);
});
