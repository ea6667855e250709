import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { RunItem } from '../../common/records/run.ts';
import { FakeDocumentStore } from '../../fakes/document-store.ts';
import { launchRuntime } from '../support/runtime.ts';
import { talk } from '../turns/talk.ts';
import { maker } from './maker.ts';

const text = 'The list is empty for ada@example.org, who signs in with correct horse.';
const report = `[[tool:feedback.report ${JSON.stringify({ kind: 'bug', text })}]]`;

test('an agent’s report is asked for, waits sealed while offline, arrives once and opens at the maker’s', async () => {
  const { store, teamPc, env } = await maker();
  const { runtime, page, say, runsAre } = await talk({ env });
  await page.call('settings.update', { security: { mode: 'trust', message: 'ask' } });
  await page.call('secrets.save', { label: 'Bank', kind: 'password', value: 'correct horse' });
  await say(report);
  const requests = () => runtime.call('security.requests');
  await expect.poll(requests).toHaveLength(1);
  const [request] = await requests();
  expect(request).toMatchObject({
    capability: 'feedback',
    summary: "Feedback to Tamsel's maker (bug): The list is empty for ada@example.org, who signs in with se…",
  });
  const letters = () => [...store.documents.keys()].filter((path) => path.startsWith('feedback/'));
  expect(letters()).toEqual([]);

  store.close();
  await runtime.call('security.answer', { id: request!.id, answer: 'once' });
  await runsAre('done');
  const [result] = page.heard<RunItem>('run.item').filter(({ kind }) => kind === 'tool_result');
  expect(JSON.stringify(result?.data)).toContain('it is kept and goes by itself');
  const outbox = join(runtime.data, 'feedback-outbox');
  const waiting = () => readdirSync(outbox);
  expect(waiting()).toHaveLength(1);
  expect(readFileSync(join(outbox, waiting()[0]!), 'latin1')).toMatch(/^OTB1(?!.*empty)/s);

  await runtime.stop('SIGKILL');
  await store.listen();
  await launchRuntime({ data: runtime.data, env });
  await expect.poll(waiting).toEqual([]);
  expect(letters()).toHaveLength(1);
  expect(await teamPc.call('feedback.inboxFetch')).toMatchObject({ total: 1, unreadable: 0 });
  expect(await teamPc.call('feedback.inboxList')).toMatchObject([
    {
      kind: 'bug',
      text: 'The list is empty for [email], who signs in with secret://sec_bank.',
      fromAgent: true,
    },
  ]);
  expect(teamPc.problems()).toEqual([]);
});

test('a use of the app is counted where the build has a receiver', async () => {
  const { store, env } = await maker();
  const { say, runsAre } = await talk({ env });
  await say('Hello');
  await runsAre('done');
  await expect.poll(() => [...store.documents.keys()]).toEqual([expect.stringMatching(/^use\/[\d-]{10}-linux-\d\d$/)]);
});

test('without a receiver nothing leaves the machine', async () => {
  const store = new FakeDocumentStore();
  await store.listen();
  onTestFinished(() => store.close());
  const { runtime, say, runsAre, page } = await talk({ env: { TAMSEL_DOCUMENT_STORE: store.url } });
  await say(report);
  await runsAre('done');
  const [result] = page.heard<RunItem>('run.item').filter(({ kind }) => kind === 'tool_result');
  expect(JSON.stringify(result?.data)).toContain('Not sent: Sending feedback is not set up in this version.');
  expect(await page.call('feedback.status')).toEqual({ sending: false, receiving: false });
  expect([store.requests, existsSync(join(runtime.data, 'feedback-outbox'))]).toEqual([[], false]);
});
