import { expect, test } from 'vitest';
import { securityOrigin } from '../../../common/records/is-request.ts';
import type { Task } from '../../../common/records/task.ts';
import { sampleTask } from '../../../tests/support/sample-task.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { restampIds } from '../../numbers/restamp/restamp-ids.ts';
import { TasksRepo } from '../store/tasks-repo.ts';
import { keyTerms } from './key-terms.ts';
import { idLikeTokens, matchQuery } from './match-query.ts';
import { possibleDuplicate } from './possible-duplicate.ts';
import { similarOpenWork } from './similar-open-work.ts';

async function companyWith(tasks: Record<string, Partial<Task>>) {
  const services = await testServices();
  const repo = new TasksRepo(services.db);
  for (const [id, fields] of Object.entries(tasks)) repo.insert(sampleTask(id, fields));
  const change = (id: string, fields: Partial<Task>) => repo.save({ ...repo.get(id)!, ...fields, rev: 1 }, 0);
  return { services, change };
}

test('finds open work across languages, compounds, steps and notes, and follows its changes', async () => {
  const { services, change } = await companyWith({
    invoice: { title: 'Invoice for the client', assigneeId: 'ada' },
    tax: { title: 'Steuer 2025', ledger: { plan: ['✓ Belege sammeln'] } },
    advice: { title: 'Anruf', notes: 'Beratung buchen' },
    party: { title: 'Sommerfest' },
    request: { title: 'Ben wants to read Invoice for the client', origin: securityOrigin },
    step: { title: 'Musik', parentId: 'party', status: 'done' },
  });
  const found = (query: string) => similarOpenWork(services, query).map(({ id }) => id);
  expect(['Rechnungen an Kunden', 'receipts', 'the a x', ' '].map(found)).toEqual([['invoice'], ['tax'], [], []]);
  expect(similarOpenWork(services, 'Musik')).toEqual([
    { id: 'party', kind: 'quest', title: 'Sommerfest', assigneeKind: 'human', score: 1 },
  ]);
  const [best, second] = similarOpenWork(services, 'Steuerberatung');
  expect([best?.id, best?.score, second?.id, second!.score < 1]).toEqual(['tax', 1, 'advice', true]);
  expect(similarOpenWork(services, 'Steuerberatung', 1, ({ id }) => id === 'tax')).toMatchObject([
    { id: 'advice', score: 1 },
  ]);

  change('invoice', { status: 'done' });
  change('step', { title: 'Getränke' });
  expect(['invoice', 'Musik', 'getraenke'].map(found)).toEqual([[], [], ['party']]);

  const undone = () => {
    change('tax', { title: 'Garden' });
    expect(found('garden')).toEqual(['tax']);
    throw new Error('undone');
  };
  expect(() => services.db.tx(undone)).toThrow('undone');
  new TasksRepo(services.db).delete('party');
  expect(['garden', 'Steuer', 'getraenke'].map(found)).toEqual([[], ['tax'], []]);
});

test('after ids have moved, open work is found by the id that it has now', async () => {
  const { services } = await companyWith({ '2.1.7': { title: 'Invoice' }, '3.1.7': { title: 'Garden' } });
  const found = () => similarOpenWork(services, 'garden').map(({ id, title }) => [id, title]);
  expect(found()).toEqual([['3.1.7', 'Garden']]);
  const swap = new Map([
    [2, 3],
    [3, 2],
  ]);
  restampIds(services.db, swap, new Map());
  expect(found()).toEqual([['2.1.7', 'Garden']]);
});

test('a duplicate has a close title and the same owner or quest, and is never private', async () => {
  const { services } = await companyWith({
    quest: { kind: 'quest' },
    adas: { title: 'Send the March invoice', assigneeId: 'ada', parentId: 'quest' },
    mine: { title: 'Book a flight' },
    secret: { title: 'See the doctor', private: true },
    chinese: { title: '预订明天的会议室' },
  });
  const cases: [Partial<Task>, string | undefined][] = [
    [{ title: 'Send invoice', assigneeId: 'ada' }, 'adas of ada'],
    [{ title: 'Send invoice', assigneeId: 'bob', parentId: 'quest' }, 'adas of ada'],
    [{ title: 'Send invoice', assigneeId: 'bob' }, undefined],
    [{ title: 'Send flowers home', assigneeId: 'ada' }, undefined],
    [{ title: 'Flight' }, 'mine of human'],
    [{ title: 'Flight', id: 'mine' }, undefined],
    [{ title: 'See the doctor' }, undefined],
    [{ title: '预订会议室' }, 'chinese of human'],
    [{ title: '预订机票' }, undefined],
  ];
  for (const [fields, expected] of cases) {
    const found = possibleDuplicate(services, sampleTask('new', fields), () => true);
    expect(found && `${found.id} of ${found.assigneeId}`, JSON.stringify(fields)).toBe(expected);
  }
});

test('a query leads with codes, and keeps the telling words of a long text', () => {
  expect(matchQuery('Rechnungen INV-2024-0042').match).toBe(
    '"inv 2024 0042" OR "rechnungen"* OR "inv"* OR "2024"* OR "0042"* OR "rechnung"*',
  );
  expect(idLikeTokens('ab1 ab12 1234 12345 1.2 1.2.3, a-b-c')).toEqual(['ab12', '12345', '1.2.3']);
  expect(keyTerms('cat dog dog dog 2026 giraffe fox owl ant bee', 3)).toEqual(['dog', 'owl', 'ant']);
});
