import { expect, test, vi } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import { insertRows } from '../../../tests/support/insert-rows.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { allowFor, lastingGrants } from '../../security/lasting-grants/lasting-grants.ts';
import { DesktopBadge } from '../../server/notifier/desktop-badge.ts';
import { DueWatch } from '../../tasks/watch/due/due-watch.ts';
import { noteColleagues } from '../../visibility/colleague-turn.ts';
import { CompanyOfMembers } from './company-of-members.test-support.ts';
import { awaitCompanysPart, isOfCompany, leaveCompanysPart } from './companys-part.ts';

test('a member who is out keeps what is theirs: the company’s agents go home, and its accounts are given up', async () => {
  const { services, mara, ben, chat, say } = await testCompany();
  const { kv, db, agents, accounts, clock } = services;
  const [own, shared] = [chat([ben]), chat([mara])];
  const line = say(shared, 'Hello');
  insertRows(db, 'accounts', { id: 'plan', provider: 'openai' }, { id: 'mine', provider: 'openai' });
  insertRows(db, 'sync_units', { kind: 'accounts', key: 'plan', v: '1.1.4', src: '1.1', c: 4 });
  for (const key of [`agents/${mara}`, `conversations/${shared}`, 'accounts/plan'])
    kv.set('sync.origin', key, 'dev_company', clock.now());
  for (const agentId of [mara, ben]) {
    const { id: runId } = services.runs.start({ agentId, trigger: 'message' });
    noteColleagues(services, runId, ['owner']);
    allowFor(services, { agentId, people: ['owner'] }, { message: 'yes' });
    const about = { summary: 'Run a command', fingerprint: agentId, signal: AbortSignal.abort() };
    await services.security.gate({ agentId, runId, capability: 'commands', ...about });
  }

  leaveCompanysPart(services);
  expect(services.security.requests().map(({ agentId }) => agentId)).toEqual([ben]);
  expect(lastingGrants(services).map(({ title }) => title)).toEqual([expect.stringContaining('Ben')]);
  await vi.waitFor(() => expect(accounts.list().map(({ id }) => id)).not.toContain('plan'));
  expect(accounts.list().map(({ id }) => id)).toContain('mine');
  expect([mara, ben].map((id) => agents.get(id)?.deviceId)).toEqual(['dev_company', undefined]);
  const lineId = typeof line === 'string' ? line : line.id;
  expect([shared, mara, lineId, own, ben, humanId].map((id) => isOfCompany(services, id))).toEqual([
    true,
    true,
    true,
    false,
    false,
    false,
  ]);

  // Let in again, this PC asks for the account anew.
  awaitCompanysPart(db, 1, clock.now());
  expect(db.all("SELECT key FROM sync_units WHERE kind = 'accounts' AND key = 'plan'")).toEqual([]);
});

test('what the company had asked of a member who is out counts and rings no more, and what is their own does', async () => {
  const { company, home, anns, ann } = await CompanyOfMembers.start();
  const { clock, timers } = company;
  const ask = ({ services }: typeof home, title: string, assigneeId?: string) => {
    const createdBy = services.agents.create({ name: 'Mara', createdBy: humanId }).id;
    const widget = { type: 'confirm', title };
    services.tasks.create({ title, widget, createdBy, assigneeKind: 'human', assigneeId, at: clock.now() + hourMs });
  };
  ask(home, 'Print', ann);
  ask(anns, 'Dentist');
  await company.meet();
  const { bus, host, pcs } = anns.services;
  const rung: string[] = [];
  bus.on('notify', ({ title }) => void rung.push(title));
  const counts: unknown[] = [];
  // It also tells what rings next.
  host.setBadge = async ({ count }) => void (counts.at(-1) !== count && counts.push(count));
  const stop = new DesktopBadge(anns.services, timers).start();
  new DueWatch(anns.services, timers).start();
  await company.settle();
  expect(counts).toEqual([2]);

  await company.part(anns, home, ann, true);
  // Whoever reaches none of the firm's PCs rings for them.
  for (const { id } of pcs.ofCompany()) pcs.store.seen(id, 'offline', clock.now());
  await company.settle();
  await timers.pass(hourMs + minuteMs);
  expect(counts).toEqual([2, 1]);
  expect(rung.filter((title) => title.startsWith('Due'))).toEqual(['Due: Dentist']);
  stop();
});
