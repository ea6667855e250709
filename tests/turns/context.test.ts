import { describe, expect, test } from 'vitest';
import type { Run } from '../../common/records/run.ts';
import { type ModelRequest, wireNames } from '../../fakes/model-server/model-request.ts';
import { cachedText, repeatedChars } from '../support/cached-text.ts';
import type { RpcClient } from '../support/rpc-client.ts';
import { connectScriptedModel, modelOfWire } from '../support/scripted-company.ts';
import { talkToModel } from '../support/talk-to-model.ts';
import { testModelServer } from '../support/test-model-server.ts';
import { talk } from './talk.ts';

const write = { tool: 'files.write', args: { path: 'note.txt', content: 'Milk for ada@mail.org in /home/ada' } };
const read = { tool: 'files.read', args: { path: 'note.txt' } };

/** Says a line and gives the run that answered it, once that has ended. */
async function turn({ page, say }: { page: RpcClient; say(body: string): Promise<unknown> }, body: string) {
  const ended = new Promise<Run>((resolve) => {
    page.onEvent = ({ event, data }) => event === 'run.upserted' && (data as Run).endedAt && resolve(data as Run);
  });
  await say(body);
  return ended;
}

/** The agent's words and calls in a request. */
function work({ entries }: ModelRequest): string[] {
  return entries.flatMap((entry) =>
    entry.role === 'call' ? entry.name : entry.role === 'assistant' ? entry.text : [],
  );
}

describe.each(wireNames)('over %s', (wire) => {
  test('each request repeats the one before it, also after a restart, and no stored secret is kept', async () => {
    const first = await talkToModel(wire);
    const { model, runtime } = first;
    const value = 'hunter2-correct-horse';
    await runtime.call('secrets.save', { id: 'wifi', label: 'Wifi', kind: 'password', value });
    model.reply(
      ['Let me note it.', write, read],
      [{ tool: 'calendar.list', args: { to: 'tomorrow' } }],
      `Noted ${value}. <idle/>`,
    );
    await turn(first, `Note the milk, and ${value}`);
    model.reply('Milk. <idle/>', 'Still milk. <idle/>');
    await turn(first, 'What did you note?');
    const held = runtime.withData((db) => [db.all('SELECT * FROM context_items'), db.all('SELECT * FROM kv')]);
    expect(JSON.stringify(held)).not.toContain(value);
    await runtime.stop('SIGKILL');
    const second = await talk({ data: runtime.data, port: runtime.port, fake: false });
    await turn(second, 'And now?');

    const last = model.requests.at(-1)!;
    expect(work(last)).toEqual([
      'Let me note it.',
      'files__write',
      'files__read',
      'calendar__list',
      expect.stringMatching(/^Noted .*wifi/),
      'Milk. <idle/>',
    ]);
    expect(last.input).toMatch(/Note the milk.*What did you note\?.*And now\?/s);
    const texts = model.requests.map(cachedText);
    for (const [index, text] of texts.slice(1).entries()) {
      const before = texts[index]!;
      expect(before.slice(repeatedChars(before, text))).toBe('');
    }
    expect(second.runtime.problems()).toEqual([]);
  });

  test('a conversation of 200 turns on a small window folds and goes on', { timeout: 180_000 }, async () => {
    const company = await talkToModel(wire, { server: { contextTokens: 24_000 } });
    const { model } = company;
    let count = 0;
    model.respond = ({ results }) =>
      count % 5 === 0 && results.length === 0 ? { tool: 'agents.list', args: {} } : `Answer ${count}. <idle/>`;
    for (count = 1; count <= 200; count++) {
      expect(await turn(company, `Line ${count}: ${'lorem ipsum '.repeat(40)}`)).toMatchObject({ status: 'done' });
    }
    const last = model.requests.at(-1)!;
    expect(last.input).toMatch(/folded away.*Line 199:.*Line 200:/s);
    expect(last.input).not.toContain('Line 1:');
    expect(work(last)).toContain('Answer 199. <idle/>');
    // Only one request was refused: the overflow told the window.
    expect(model.requests).toHaveLength(200 + 40 + 1);

    model.reply({ tool: 'tools.call', args: { name: 'context.list' } }, ({ results }) => ({
      tool: 'tools.call',
      args: {
        name: 'context.restore',
        args: { ids: [/^(m\d+) message hidden .* Line 1:/m.exec(results[0]!.text)?.[1]] },
      },
    }));
    await turn(company, 'What did I say first?');
    expect(model.requests.at(-1)?.results[0]?.text).toMatch(/^Restored m\d+ .*Line 1: lorem/s);
  });

  test('after a failover amid a turn, another engine has the context and the calls that were made', async () => {
    const company = await talkToModel(wire);
    company.model.reply('Hello Dana. <idle/>');
    await turn(company, 'I am Dana');
    const otherWire = wire === 'messages' ? 'chat' : 'messages';
    const other = await testModelServer({ models: [modelOfWire[otherWire]] });
    await connectScriptedModel(company.runtime, other, otherWire);
    // Whichever of the two is asked first makes a call and then runs into its limit.
    const replies = [write, { status: 429 }, 'Noted. <idle/>'];
    const asked: ModelRequest[] = [];
    other.respond = company.model.respond = (request) => replies[asked.push(request) - 1];
    expect(await turn(company, 'Note the milk')).toMatchObject({ status: 'done' });

    const last = asked.at(-1)!;
    expect(last.wire).not.toBe(asked[0]?.wire);
    expect(work(last)).toEqual(['Hello Dana. <idle/>', 'files__write']);
    expect(last.input.match(/\] (I am Dana|Note the milk)/g)).toEqual(['] I am Dana', '] Note the milk']);
    expect(last.news).toContain('I make none of those again');
  });
});
