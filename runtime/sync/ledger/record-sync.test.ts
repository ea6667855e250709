import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { forgetEverywhere } from '../../memory/knowledge/forget-everywhere.ts';
import { ownSource } from '../../memory/words/said-by.ts';
import { recordText } from '../../turns/ledger/history/record-text.ts';
import { marasThread } from '../../turns/ledger/ledger.test-support.ts';
import { LedgerSync } from './ledger-sync.ts';
import { ContextRecordKind } from './record-kind.ts';

type Thread = Awaited<ReturnType<typeof marasThread>>;
type Handler = (params: unknown, caller: string) => unknown;

/** Two PCs with an agent of one id, on which both have a thread "main". */
async function twoPcs() {
  const [home, away] = [await marasThread(), await marasThread()];
  const online = { now: true };
  const handlers = [new Map<string, Handler>(), new Map<string, Handler>()] as const;
  const connect = ({ services }: Thread, own: 0 | 1, n: number) => {
    const { pcs, devices } = services;
    const other = { id: 'other', name: 'Laptop' };
    Object.assign(pcs, {
      own: () => [other],
      isOwnPc: (id: string) => id === 'other',
      self: () => ({ id: 'self', n }),
    });
    pcs.store.get = () => other as never;
    devices.register = (name, handler) => void handlers[own].set(name, handler as Handler);
    devices.isOnline = () => online.now;
    devices.call = async (_, method, params) =>
      handlers[own === 0 ? 1 : 0].get(method)?.(structuredClone(params), 'other') as never;
    services.sync.ledger = new LedgerSync(services);
    services.sync.ledger.start();
  };
  connect(home, 0, 1);
  connect(away, 1, 2);

  const kinds = new Map([home, away].map((pc) => [pc, new ContextRecordKind(pc.services)]));
  const arrival = { from: { id: 'other', device: 2, user: 1 }, at: 1, first: false, v: '' };
  const marksOf = ({ services: { db } }: Thread) =>
    db.all<{ key: string }>("DELETE FROM sync_marks WHERE kind = 'record' RETURNING key").map(({ key }) => key);
  /** Brings the rows that have changed since the last time, and gives their keys. */
  const send = (from: Thread, to: Thread): string[] => {
    const keys = marksOf(from);
    for (const key of keys) {
      const state = kinds.get(from)?.read(key);
      if (state) kinds.get(to)?.write(key, structuredClone(state), arrival);
      else kinds.get(to)?.drop(key);
      to.services.db.run("DELETE FROM sync_marks WHERE kind = 'record' AND key = ?", [key]);
    }
    return keys;
  };
  const text = ({ services }: Thread) => recordText(services, home.mara, 'main', 100_000);
  return { home, away, online, send, marksOf, text, mara: home.mara };
}

test('an agent has the same context on another PC, also of what it has folded since', async () => {
  const { home, away, send, text, marksOf, mara } = await twoPcs();
  home.past('Read the offer', 'It costs 300.');
  home.past('And now?');
  send(home, away);
  expect(text(away)).toContain('It costs 300.');
  expect(text(away)).toBe(text(home));

  marksOf(away);
  home.services.ledger.mark(mara, 'main', [{ itemId: 't2', state: 'hidden', by: 'fold', reason: 'Done' }]);
  home.services.ledger.fork(mara, 'main', 'split:a');
  expect(send(home, away)).toEqual([`${mara}/main/t2`]);
  expect(text(away)).toBe(text(home));
  expect(text(away)).not.toContain('300');
});

test('each column of an item is alike on another PC, but for what each PC has for itself', async () => {
  const { home, away, send } = await twoPcs();
  home.past('Read the offer', 'It costs 300.');
  home.services.db.run(`UPDATE context_items SET condensed = 'An offer', pinned_until = 9, marked_by = 'fold', marked_at = 5,
    mark_reason = 'Done', pruned_at = 7`);
  send(home, away);
  const rows = ({ services: { db } }: Thread) =>
    db.all('SELECT * FROM context_items ORDER BY "order"').map(({ pc: _, changed: __, ...row }) => row);
  expect(rows(away)).toEqual(rows(home));
  // One that is empty everywhere would show nothing: fill it above.
  const isEmpty = (name: string) => rows(home).every((row) => row[name] === null);
  expect(Object.keys(rows(home)[0] ?? {}).filter(isEmpty)).toEqual([]);
});

test('a turn that was told something at home is known for one on another PC', async () => {
  const { home, away, send } = await twoPcs();
  const { runId } = home.past('I have gout.', 'No offal.');
  home.services.runs.update(runId, { route: { bound: 'model', apart: true, reason: 'Picked' } });
  send(home, away);
  expect(away.services.runs.get(runId)?.route).toEqual({ home: true, apart: true });
});

test('a row is the same one on both PCs, wherever its thread had room for it', async () => {
  const { home, away, send, mara } = await twoPcs();
  const add = ({ services }: Thread, text: string) =>
    services.ledger.store(mara, 'main').append({ kind: 'assistant', runId: text, tokens: 1, title: text }, { text });
  const { itemId } = add(home, 'Home');
  add(away, 'Away');
  away.services.db.run("UPDATE context_items SET item_id = 'a99'");
  send(home, away);
  const versions = [home, away].map(({ services }) => {
    const kind = new ContextRecordKind(services);
    return kind.compared(kind.read(`${mara}/main/${itemId}`) ?? {});
  });
  expect(versions[0]).toEqual(versions[1]);
});

test('what both PCs did for an agent while apart stands in its record once, in the same order on both', async () => {
  const { home, away, send, text, mara } = await twoPcs();
  home.past('Before');
  send(home, away);
  away.services.sync.ledger.leaveRoom(mara);
  const goOn = ({ services }: Thread, word: string) => {
    const store = services.ledger.store(mara, 'main');
    for (const text of [`${word} 1`, `${word} 2`])
      store.append({ kind: 'assistant', runId: word, tokens: 1, title: text }, { text, opens: 'message' });
  };
  goOn(home, 'Home');
  goOn(away, 'Away');
  send(home, away);
  send(away, home);
  expect(text(home)).toMatch(/Before.*Home 1.*Home 2.*Away 1.*Away 2/s);
  expect(text(away)).toBe(text(home));
});

test('a turn whose steps are told while it runs has ended on the other PC too', async () => {
  const { home, away, send } = await twoPcs();
  const { runId } = home.past('Read the offer', 'It costs 300.');
  home.services.db.run("UPDATE runs SET status = 'running', ended_at = NULL");
  const status = () => away.services.db.get('SELECT status FROM runs WHERE id = ?', [runId])?.status;
  send(home, away);
  expect(status()).toBe('unknown');
  home.services.runs.end(runId, { status: 'done' });
  expect(send(home, away)).toHaveLength(1);
  expect(status()).toBe('done');
});

test('what leaves the record on one PC leaves the journal of the other, which had it from there', async () => {
  const { home, away, send } = await twoPcs();
  const { runId } = home.past('Read the offer', 'It costs 300.');
  send(home, away);
  const journal = () => JSON.stringify(away.services.runs.items(runId));
  expect(journal()).toContain('costs 300');
  home.store.remove(home.items().filter(({ kind }) => kind === 'tool'));
  send(home, away);
  expect(journal()).not.toContain('costs 300');
});

test('an older app that marks an item leaves as they are the columns that it does not know', async () => {
  const { home, away, send, mara } = await twoPcs();
  home.past('Read the offer', 'It costs 300.');
  home.services.ledger.mark(mara, 'main', [{ itemId: 't2', state: 'hidden', by: 'fold', reason: 'Done' }]);
  send(home, away);
  const key = `${mara}/main/t2`;
  const { mark_reason: _, ...row } =
    home.services.db.get('SELECT * FROM context_items WHERE item_id = ?', ['t2']) ?? {};
  const arrival = { from: { id: 'other', device: 2, user: 1 }, at: 1, first: false, v: '' };
  new ContextRecordKind(away.services).write(key, { row: { ...row, state: 'keep' } }, arrival);
  expect(away.store.get('t2')).toMatchObject({ state: 'keep', markReason: 'Done' });
});

test('two items that got one id on two PCs both stay', async () => {
  const { home, away, send, text, mara } = await twoPcs();
  const say = ({ services }: Thread, text: string) => {
    const fields = { kind: 'assistant', runId: text, tokens: 1, title: text } as const;
    services.ledger.store(mara, 'main').append(fields, { text, opens: 'message' });
  };
  say(home, 'At home');
  say(away, 'On the way');
  send(home, away);
  for (const [from, to] of [
    [away, home],
    [home, away],
  ] as const)
    send(from, to);
  for (const pc of [home, away]) expect(text(pc)).toMatch(/At home.*On the way/s);
});

test('the original of a hidden item is fetched from the PC that has it, and nobody else’s is given', async () => {
  const { home, away, online, send, mara } = await twoPcs();
  home.past('Read the offer', 'It costs 300.');
  home.services.ledger.mark(mara, 'main', [{ itemId: 't2', state: 'hidden', by: 'fold', reason: 'Done' }]);
  send(home, away);
  const { ledger } = away.services.sync;
  online.now = false;
  expect(ledger.whereabouts(mara, 'main', 't2')).toBe('The original is on Laptop, which is not reachable right now.');

  online.now = true;
  await ledger.restore(mara, { thread: 'main', itemIds: ['t2'] });
  expect(away.services.ledger.original(mara, 'main', 't2')?.text).toBe('It costs 300.');
  const ids = home.services.db.all('SELECT id FROM run_items').map(({ id }) => id);
  const ask = (agentId: string) => away.services.devices.call('other', 'sync.ledger', { op: 'fetch', agentId, ids });
  expect([await ask(mara), await ask('ag_other001')]).toMatchObject([{ items: [{}, {}] }, { items: [] }]);
});

test('what the person forgets leaves the contexts on a PC that was away, once it is back', async () => {
  const { home, away, online, text } = await twoPcs();
  const secret = 'The gift for Ann is a red bicycle with a basket';
  for (const { services } of [home, away]) {
    const store = services.ledger.store(home.mara, 'main');
    const fields = { kind: 'message', runId: 'r', tokens: 9, title: 'Gift' } as const;
    store.append(fields, { text: secret, opens: 'message' });
  }
  const item = home.services.knowledge.save({
    scope: 'global',
    title: 'Gift',
    body: secret,
    source: { kind: 'user', ref: ownSource(humanId, []), trusted: true },
    createdBy: humanId,
    toldAtHome: false,
  });
  online.now = false;
  await forgetEverywhere(home.services, item.id, humanId);
  expect([text(home), text(away)]).toEqual([undefined, expect.stringContaining('bicycle')]);
  online.now = true;
  await home.services.sync.ledger.forgets.catchUp('other');
  expect(text(away)).toBeUndefined();
});
