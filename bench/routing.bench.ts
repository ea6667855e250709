import { humanId } from '../common/ids.ts';
import { anAccount, aWindow } from '../runtime/models/accounts/account.test-support.ts';
import { CatalogStore } from '../runtime/models/catalog/catalog-store.ts';
import type { Services } from '../runtime/services.ts';
import { callMethod } from '../tests/support/call-method.ts';
import { RuntimeProcess } from '../tests/support/runtime-process.ts';
import { medianTime, percentile, report } from './measure.ts';
import { withFolder } from './with-runtime.ts';
import { withServices } from './with-services.ts';

const connections = 16;
const plans = 4;
const modelsEach = 50;
const rounds = 15;
const callsPerRound = 200;
const text = 'Please check the overview for the launch and send the update today';

export async function run(): Promise<void> {
  await withFolder((full) =>
    withFolder(async (empty) => {
      await withServices(empty, (services) => services.agents.ensureSeed());
      await withServices(full, async (services) => {
        await fillAccounts(services);
        await routing(services);
        for (const account of services.accounts.list()) services.accounts.save({ ...account, state: 'unreachable' });
        await services.catalog.flush();
      });
      await starting(full, empty);
    }),
  );
}

/** The hard case: nearly every model is a family of its own, and so a candidate. Nothing listens at the servers. */
async function fillAccounts(services: Services): Promise<void> {
  const { settings, accounts, catalog, clock } = services;
  const servers = Array.from({ length: connections }, (_, n) => [`server-${n}`, { url: `http://127.0.0.1:1/${n}` }]);
  settings.update({ providers: Object.fromEntries(servers) });
  await Promise.all(accounts.list().map(({ id }) => accounts.checkNow(id)));
  for (let n = 0; n < plans; n++) {
    const limits = { readAt: clock.now(), windows: [aWindow('5h', 10 * n), aWindow('weekly', 30)] };
    accounts.save(anAccount({ id: `plan-${n}`, provider: n % 2 ? 'claude' : 'codex', auth: 'cli', limits }));
  }
  const letter = (n: number) => String.fromCharCode(97 + (n % 26));
  for (const [a, { id }] of accounts.list().entries()) {
    const names = Array.from({ length: modelsEach }, (_, n) => `${letter(a)}${letter(n)}${n < 26 ? '' : '-mini'}-2`);
    new CatalogStore(services).saveListing(
      id,
      names.map((model) => ({ model, name: model, efforts: [] })),
    );
  }
  catalog.start();
  await catalog.flush();
}

/** Both are timed in turns, so that a slow moment hits them alike. */
async function routing(services: Services): Promise<void> {
  const agent = services.agents.create({ name: 'Ben', createdBy: humanId });
  const conversationId = services.chats.create({ agentIds: [agent.id], createdBy: humanId }).id;
  const request = { agent, mode: services.modes.get(agent.mode), text };
  const previous = { modelId: (await services.router.route(request)).modelId };
  const calls = {
    send: () => callMethod(services, 'messages.send', { conversationId, body: text }),
    rules: () => services.router.route(request),
    failover: () => services.router.route({ ...request, exclude: ['plan-1'] }),
    session: () => services.router.route({ ...request, previous, boundary: false }),
  };
  const times = { send: [] as number[], rules: [] as number[], failover: [] as number[], session: [] as number[] };
  for (let round = 0; round < rounds; round++) {
    for (const name of ['send', 'rules', 'failover', 'session'] as const)
      times[name].push(await medianTime(callsPerRound, calls[name]));
  }
  const among = `${services.accounts.list().length} accounts, ${services.catalog.status().available} models`;
  const baseline = { label: 'one messages.send', value: percentile(times.send, 50) };
  report('ms', { label: `a route by the rules: ${among}`, value: percentile(times.rules, 50) }, baseline);
  report('ms', { label: 'a route after an account failed', value: percentile(times.failover, 50) }, baseline);
  report('ms', { label: 'a route within a session', value: percentile(times.session, 50) }, baseline);
}

async function starting(full: string, empty: string): Promise<void> {
  const startOn = async (data: string) => {
    const began = performance.now();
    const runtime = await RuntimeProcess.start({ data, fake: false });
    await runtime.call('agents.list');
    const ms = performance.now() - began;
    await runtime.stop('SIGKILL');
    return ms;
  };
  const [ours, plain]: [number[], number[]] = [[], []];
  for (let round = 0; round < rounds; round++) {
    ours.push(await startOn(full));
    plain.push(await startOn(empty));
  }
  report(
    'ms',
    { label: 'start until the first answer, all accounts unreachable', value: percentile(ours, 50) },
    { label: 'an empty company', value: percentile(plain, 50) },
  );
}
