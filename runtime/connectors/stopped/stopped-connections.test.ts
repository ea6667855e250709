import { expect, test } from 'vitest';
import { dayMs, minuteMs } from '../../../common/time/durations.ts';
import { FakeGoogleCalendar } from '../../../fakes/fake-google-calendar.ts';
import { refusal } from '../../../fakes/fake-telegram.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { signedIn } from '../../calendar/sources/connected.test-support.ts';
import { anAccount } from '../../models/accounts/account.test-support.ts';
import { ReconnectNeeded } from '../../outside/reconnect-needed.ts';
import type { Services } from '../../services.ts';
import { LoginsSpent } from '../mail/imap/login-guard.ts';
import { McpAuthRequired, McpTransportError } from '../mcp/mcp-errors.ts';
import { mailbox, playedCompany, server } from '../played-apps.test-support.ts';
import { dana, telegramCompany } from '../telegram/telegram.test-support.ts';
import type { TelegramBridge } from '../telegram/telegram-bridge.ts';
import type { Connection } from './connection-watch.ts';
import { personTodo } from './connection-watch.ts';
import { followConnections } from './follow-connections.test-support.ts';
import { StoppedConnections } from './stopped-connections.ts';

interface Played {
  services: Services;
  bridges?: TelegramBridge;
  /** The service refuses from now on, and somebody tries it. */
  refuse(): unknown;
  /** The service would take it again. Nobody here has noticed. */
  mend(): void;
}

const kinds: Record<string, () => Promise<Played>> = {
  async 'New password for Shop'() {
    const { services, played } = await playedCompany({ mail: { Shop: mailbox } });
    await services.apps.idle();
    return {
      services,
      refuse() {
        played.refuse = () => new LoginsSpent('Refused.');
        played.mailTarget().onRefused?.(new LoginsSpent('Refused.'));
      },
      mend: () => (played.refuse = () => undefined),
    };
  },
  async 'Make room in Shop'() {
    const { services, played } = await playedCompany({ mail: { Shop: mailbox } });
    await services.apps.idle();
    return {
      services,
      refuse: () => played.mailTarget().full?.set('The mailbox is full.'),
      // The watch of each new connection asks the server.
      mend: () => (played.refuse = (target) => void (target.kind === 'mail' && target.full?.set(undefined))),
    };
  },
  async 'Connect Tasks again'() {
    const { services, played, call } = await playedCompany({ mcp: { Tasks: server } });
    await services.apps.idle();
    return {
      services,
      refuse() {
        played.refuse = () => new McpAuthRequired(401);
        played.answer = () => Promise.reject(new McpAuthRequired(401));
        return call('app.tasks.add');
      },
      mend: () => (played.refuse = () => undefined),
    };
  },
  async 'Connect Telegram for Launch · Mara again'() {
    const { services, telegram, bridges, connect, say, chatId } = await telegramCompany();
    const { id } = await connect(dana.id);
    return {
      services,
      bridges,
      async refuse() {
        telegram.faults.getUpdates = [refusal(401)];
        telegram.writes(dana, 'Hello');
        await expect.poll(() => bridges.require(id).status).toBe('error');
        say(chatId, 'Not heard there');
      },
      mend() {},
    };
  },
  async 'Connect the calendar dana@example.org again'() {
    const google = new FakeGoogleCalendar();
    const { services, signIn, sync } = await signedIn('google', google);
    return {
      services,
      refuse() {
        google.intrude = () => ({ status: 401, body: {} });
        signIn.failure = { status: 400, error: 'invalid_grant' };
        return sync();
      },
      mend() {
        google.intrude = undefined;
        signIn.failure = undefined;
      },
    };
  },
  async 'Connect Work again'() {
    const { services } = await testCompany();
    const { accounts } = services;
    accounts.save(anAccount());
    const answer = (state: 'ok' | 'needs_login') => {
      accounts.check = async () => accounts.save(anAccount({ state }));
    };
    return {
      services,
      refuse() {
        answer('needs_login');
        return accounts.check('acc_1');
      },
      mend: () => answer('ok'),
    };
  },
};

test.each(Object.entries(kinds))(
  '%s: a stop is a to-do with a notice, and ends with the daily try',
  async (title, play) => {
    const { services, bridges, refuse, mend } = await play();
    const notices: string[] = [];
    services.bus.on('notify', (notice) => notices.push(notice.title));
    const stopped = followConnections(services, bridges);
    const todos = () => services.tasks.repo.list({}).filter((task) => task.title === title);
    expect(todos()).toEqual([]);

    await refuse();
    await expect.poll(todos).toMatchObject([{ status: 'open', assigneeKind: 'human', createdBy: 'system' }]);
    expect(notices).toEqual([`Tamsel: ${title}`]);
    stopped.tryAll();
    await services.apps.idle();
    mend();
    stopped.stop();
    followConnections(services, bridges).tryAll();
    await expect.poll(todos).toMatchObject([{ status: 'done' }]);
    expect(notices).toHaveLength(1);
  },
);

test('a connection is told of only if it worked before, after two days of failures, and not again after a no', async () => {
  const { services, played, timers, write, restart } = await playedCompany();
  played.refuse = () => new ReconnectNeeded('Wrong password.');
  write.mail({ Shop: mailbox });
  await restart();
  const stopped = followConnections(services);
  const todos = () => services.tasks.repo.list({}).map(({ title, status }) => `${status} ${title}`);
  await services.apps.idle();
  expect(services.apps.list()).toMatchObject([{ status: 'signin' }]);
  expect(todos()).toEqual([]);

  played.refuse = () => undefined;
  await services.apps.tryAgain('shop');
  await services.apps.idle();
  played.refuse = () => new McpTransportError('No answer.');
  const day = async () => {
    services.clock.advance(dayMs);
    stopped.tryAll();
    await services.apps.idle();
  };
  played.mailTarget().onLost?.();
  await timers.pass(10 * minuteMs);
  await day();
  expect(todos()).toEqual([]);
  await day();
  expect(todos()).toEqual(['open No mail from Shop']);
  const [todo] = services.tasks.repo.list({});
  services.tasks.finish(todo!.id, { status: 'dropped', summary: 'No.' }, 'human');
  await day();
  await day();
  expect(todos()).toEqual(['dropped No mail from Shop']);
});

test("a to-do about a connection of that name, or of a partner's, is not taken for this one's", async () => {
  const { services, played } = await playedCompany({ mail: { Shop: mailbox } });
  const { tasks, apps, people } = services;
  await apps.idle();
  const partner = people.save({ name: 'Pia', role: 'ceo' }).id;
  const stopped = followConnections(services);
  const told = { title: 'New password for Shop', assigneeKind: 'human', createdBy: 'system' } as const;
  tasks.create(told, { clientId: 'connection:mail:other:1:0' });
  tasks.create({ ...told, assigneeId: partner }, { clientId: 'connection:mail:shop:1:0' });
  const open = () => tasks.repo.list({ status: ['open'] }).map(({ assigneeId = 'human' }) => assigneeId);

  played.refuse = () => new LoginsSpent('Refused.');
  played.mailTarget().onRefused?.(new LoginsSpent('Refused.'));
  await expect.poll(() => open().sort()).toEqual(['human', 'human', partner]);
  played.refuse = () => undefined;
  stopped.tryAll();
  await expect.poll(() => open().sort()).toEqual(['human', partner]);
});

test("a colleague's connection is theirs to mend", async () => {
  const { services, ann } = await testCompany();
  const connection = { kind: 'google', id: 'cal_1', name: 'Ann', state: 'works' } as Connection;
  const work = () => ({ ...personTodo({ title: 'Connect it', remedy: '' }), assigneeId: ann });
  const watch = { list: () => [{ ...connection, work }], follow: () => () => {}, tryAgain() {} };
  const start = () => new StoppedConnections(services, { google: watch } as never).start();
  start();
  connection.state = 'stopped';
  start();
  expect(services.tasks.repo.list({})).toMatchObject([{ title: 'Connect it', assigneeId: ann }]);
});

async function signedOutPlan() {
  const { services, mara } = await testCompany();
  const { accounts, tasks } = services;
  for (const { id } of accounts.list()) accounts.store.save({ ...accounts.require(id), enabled: false });
  const plan = accounts.save(
    anAccount({ id: 'acc_plan', provider: 'codex', auth: 'cli', label: 'Codex · ann@example.com' }),
  );
  const stopped = followConnections(services);
  const lapse = () => {
    accounts.save({ ...plan, state: 'needs_login' });
    return tasks.repo.list({ status: ['open'], search: 'Sign in to Codex again' })[0]!;
  };
  return { services, accounts, plan, lapse, mara, stopped };
}

test('a lapsed login is the work of an agent three times a day, then of the person, and closes itself', async () => {
  const { services, accounts, plan, lapse } = await signedOutPlan();
  const alone = lapse();
  expect(alone).toMatchObject({
    title: 'Sign in to Codex again',
    assigneeKind: 'human',
    notes: expect.stringContaining('No other model account'),
  });
  expect(lapse().id).toBe(alone.id);
  accounts.save(plan);
  expect(services.tasks.get(alone.id)).toMatchObject({ status: 'done', result: { summary: 'Codex works again.' } });

  accounts.save(anAccount());
  const holderAfterLapse = () => {
    const { assigneeKind } = lapse();
    accounts.save(plan);
    return assigneeKind;
  };
  expect([holderAfterLapse(), holderAfterLapse(), holderAfterLapse()]).toEqual(['agent', 'agent', 'human']);
  services.clock.advance(dayMs);
  const { id, assigneeKind } = lapse();
  accounts.update(plan.id, { enabled: false });
  expect([assigneeKind, services.tasks.get(id)?.status]).toEqual(['agent', 'dropped']);
});

test.each(['dropped', 'done'] as const)(
  'a login that stays lapsed once an agent has %s its work is the person’s from then on',
  async (status) => {
    const { services, accounts, lapse, stopped } = await signedOutPlan();
    accounts.save(anAccount());
    accounts.check = async (id) => accounts.save({ ...accounts.require(id), state: 'needs_login' });
    const { id, assigneeId = '' } = lapse();
    services.tasks.finish(id, { status, summary: 'It asks for a code.' }, assigneeId);
    const open = () => services.tasks.repo.list({ status: ['open'], search: 'Sign in to Codex again' });
    await expect.poll(open).toMatchObject([{ assigneeKind: 'human', notes: expect.stringContaining('could not') }]);

    services.tasks.finish(open()[0]!.id, { status: 'done', summary: 'Later.' }, 'human');
    services.clock.advance(dayMs);
    stopped.tryAll();
    expect(open()).toMatchObject([{ assigneeKind: 'human' }]);
    services.tasks.finish(open()[0]!.id, { status: 'dropped', summary: 'No.' }, 'human');
    services.clock.advance(dayMs);
    stopped.tryAll();
    expect(open()).toEqual([]);
  },
);

test('a payment problem is no to-do that promises a daily try, and names the PC where there are several', async () => {
  for (const [others, ending] of [
    [[], /closes itself once it works again\.$/],
    [[testDevice('tower', { pairedAt: 1 })], /works again\. This is about \S+\.$/],
  ] as const) {
    const { services, accounts, plan } = await signedOutPlan();
    for (const pc of others) services.pcs.store.upsert(pc);
    accounts.setHold(plan.id, { reason: 'billing', since: 1 });
    const [todo] = services.tasks.repo.list({ status: ['open'], search: 'Payment problem' });
    expect(todo?.notes).toMatch(ending);
  }
});

test('a login that lapsed here is no work for an agent on another PC', async () => {
  const { services, accounts, lapse, mara } = await signedOutPlan();
  accounts.save(anAccount());
  services.pcs.store.upsert(testDevice('tower', { pairedAt: 1 }));
  services.agents.update(mara, { deviceId: 'tower' });
  const { assigneeKind, assigneeId } = lapse();
  expect([assigneeKind, assigneeId === mara]).toEqual(['agent', false]);
});

test('an agent sees the order of the accounts, pauses one, and starts only a sign-in that is needed', async () => {
  const { services, accounts, lapse, mara } = await signedOutPlan();
  const call = toolsOf(services, mara);
  accounts.save(anAccount({ state: 'cooling', coolingUntil: services.clock.now() + 90_000 }));
  expect((await call('accounts.update')).text).toContain(
    'openai: 1. Work (acc_1) – waits, free again in 2 min, priority 0',
  );
  expect(await call('accounts.update', { accountId: 'acc_1' })).toMatchObject({ isError: true });
  expect((await call('accounts.update', { accountId: 'acc_1', enabled: false })).text).toContain(
    '(acc_1) – switched off',
  );

  expect((await call('accounts.sign_in')).text).toBe('No account needs a sign-in right now.');
  lapse();
  accounts.login = async () => ({ started: true, url: 'https://example.com/in' });
  expect((await call('accounts.sign_in')).text).toMatch(
    /^Started the official codex sign-in for Codex on this PC.\nSign-in page: https/,
  );
});

test('an agent that meets a stopped app learns who sees to it', async () => {
  const { services, played, call } = await playedCompany({ mcp: { Tasks: server } });
  await services.apps.idle();
  followConnections(services);
  played.refuse = () => new McpAuthRequired(401);
  played.answer = () => Promise.reject(new McpAuthRequired(401));
  for (const _ of ['the first call', 'a later one'])
    expect((await call('app.tasks.add')).text).toMatch(/The person has a to-do .*"Connect Tasks again" \(\S+\)\. Work/);
  const [todo] = services.tasks.repo.list({});
  services.tasks.finish(todo!.id, { status: 'dropped', summary: 'No' }, 'human');
  expect((await call('app.tasks.add')).text).not.toContain('to-do');
});
