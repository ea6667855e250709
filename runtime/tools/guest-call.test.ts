import { expect, onTestFinished, test } from 'vitest';
import type { JsonObject } from '../../common/json.ts';
import { testDevice } from '../../tests/support/numbered-pc.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import { webSites } from '../browser/browser.test-support.ts';
import { SecurityGate } from '../security/security-gate.ts';
import { resultText } from './tool-result.ts';

const office = { kind: 'pc', id: 'dev_office', name: 'Office' } as const;

async function visitedCompany() {
  const company = await testCompany();
  const { services } = company;
  const call = async (name: string, args: JsonObject = {}) =>
    resultText(
      await services.tools.callAsGuest({ name, args, agentId: '1.1.1' }, office, new AbortController().signal),
    );
  return { ...company, call };
}

test('a guest begins nothing whose end it waits for in vain, and hears what it can do instead', async () => {
  const { services, call, mara } = await visitedCompany();
  const question = {
    title: 'Which colour shall the new van have?',
    notes: 'The dealer orders it today. With white it is here on Monday, with blue it takes a month.',
    for: 'person',
    ask: { type: 'choice', options: ['White', 'Blue'] },
  };
  const refused: [string, JsonObject, string][] = [
    ['tasks.add', question, 'I ask in my own company'],
    ['tasks.add', { title: 'Wash the van' }, 'for names who does it'],
    ['chat.direct', { with: mara }, 'I write to the person from my own company'],
    ['chat.create', { title: 'The van', members: [mara] }, 'gets a to-do'],
    ['context.fold', { handover: 'The van is blue.' }, 'I see to it there'],
    ['memory.write', { title: 'Van', text: 'It is blue.', description: 'Its colour' }, 'I keep it there'],
  ];
  for (const [name, args, instead] of refused) expect(await call(name, args)).toContain(instead);
  expect([services.tasks.list(), services.chats.list()]).toEqual([[], []]);

  const { taskId, outcome } = JSON.parse(await call('tasks.add', { title: 'Wash the van', for: 'person' }));
  expect(outcome).toContain(`tasks.list {id: "${taskId}"}`);
  services.tasks.finish(taskId, { status: 'done', summary: 'It shines' }, 'human');
  expect(await call('tasks.list', { id: taskId })).toContain('It shines');
});

test('a guest whose step waits for the person tries it again, and it goes through once they have allowed it', async () => {
  const { services, call } = await visitedCompany();
  services.settings.update({ security: { mode: 'secure' } });
  services.security = new SecurityGate(services, 1);
  const step = () => call('shell.exec', { command: 'echo washed' });
  expect(await step()).toContain('I try the same step again later');
  services.security.answer(services.security.requests()[0]!.id, 'once');
  expect(services.wakes.pending()).toBe(0);
  expect(await step()).toContain('washed');
});

test('a guest is not told to wait for what the person writes on the phone', async () => {
  const { services, call } = await visitedCompany();
  services.settings.update({ security: { mode: 'trust' } });
  services.pcs.store.upsert(testDevice('phone', { kind: 'phone', pairedAt: 1 }));
  services.phoneUse.say = async () => ({ serial: 'pixel', wrote: true });
  expect(await call('phone.say', { text: 'Now?', ask: true })).toContain('I ask them in ours');
});

test('a guest has a browser of its own', async () => {
  const { at } = await webSites(() => '<h1>Vans</h1>');
  const { services, call } = await visitedCompany();
  onTestFinished(() => services.browsers.close());
  expect(await call('browser.open', { url: at('1') })).toContain('heading "Vans"');
});
