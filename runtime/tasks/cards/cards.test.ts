import { expect, test } from 'vitest';
import { setFields } from '../../../common/columns.ts';
import { humanId } from '../../../common/ids.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { askingCompany, colour } from '../../../tests/support/asking-company.ts';

/** Ben has asked; Ida waits on that alone, Theo also on other work. */
async function waitingOnAsk(block: object = colour) {
  const company = await askingCompany();
  const { services, ida, theo, mara } = company;
  company.ask([block]);
  const askId = services.tasks.todos()[0]!.id;
  const work = (title: string, assigneeId: string, dependsOn?: string[]) =>
    services.tasks.create({ title, assigneeId, dependsOn, createdBy: assigneeId }).id;
  const paper = work('Paper', mara);
  const [print, post] = [work('Print', ida, [askId]), work('Post', theo, [askId, paper])];
  return { ...company, askId, paper, print, post, ids: [askId, print, post] };
}

test('one answer reaches the asker and every task that waited', async () => {
  const { services, ids, ida, paper, print, answers, woken } = await waitingOnAsk();
  expect(services.tasks.answerCard({ ids, choice: 'b' }, humanId)).toMatchObject([
    { status: 'done', result: { summary: 'Blue' } },
    { status: 'open' },
    { status: 'waiting', waitingOn: { ids: [paper], why: 'Waiting on other tasks' } },
  ]);
  expect(answers()).toEqual(['Blue']);
  expect(services.chats.messages(print).map(({ body }) => body)).toEqual([
    'Blue',
    'Answered: Which colour for the flyers? – no longer waiting',
  ]);
  expect(woken()).toMatchObject({ Ben: 'message', Ida: 'task', Theo: 'task' });
  expect(services.wakes.list(ida)[0]?.note).toBe(
    `The person answered "Which colour for the flyers?": Blue. My task "Print" (${print}). No longer waiting on this answer.`,
  );
  expect(() => services.tasks.answerCard({ ids, choice: 'r' }, humanId)).toThrow(
    'Nothing waits on this answer any more.',
  );
  expect(services.tasks.undo(print, humanId).status).toBe('waiting');
});

test.each([
  [colour, { reply: ' Green, please ' }, 'Green, please'],
  [
    { type: 'approve', action: 'Pay the printer now', todo: true },
    { decline: true, reply: 'Too dear' },
    'No\nToo dear',
  ],
  [{ type: 'approve', action: 'Pay the printer now', todo: true }, { reply: 'Not yet' }, 'Not yet'],
  [{ type: 'confirm', text: 'Is the rent paid?', confirmLabel: 'Paid', todo: true }, { reply: 'Not yet' }, 'Not yet'],
  [{ type: 'confirm', text: 'Is the rent paid?', confirmLabel: 'Paid', todo: true }, {}, 'Paid'],
  [{ type: 'review', src: 'flyer.pdf', question: 'Is the flyer right?', todo: true }, {}, 'Accept'],
])('the asker reads what was answered on the card of %j', async (block, answer, text) => {
  const { services, ids, answers } = await waitingOnAsk(block);
  services.tasks.answerCard({ ids, ...answer }, humanId);
  expect(answers()).toEqual([text]);
});

test('a card that has changed, or an answer it does not offer, is refused before anything moves', async () => {
  const { services, ids, askId, print, post } = await waitingOnAsk();
  const answer = (more: object) => () => services.tasks.answerCard({ ids, ...more }, humanId);
  expect(answer({ choice: 'Blue' })).toThrow('Choose an answer on this card.');
  expect(answer({ decline: true })).toThrow('This card cannot be declined here.');
  expect(answer({ ids: [] })).toThrow('A card holds 1 to 1000 tasks.');
  // The answer lay on a phone, and the same tasks ask anew.
  expect(answer({ since: 1 })).toThrow('This question changed.');
  services.tasks.changeWidget(askId, { type: 'upload', by: humanId });
  expect(answer({})).toThrow('Open the request to answer it.');
  services.tasks.finish(post, { status: 'dropped', summary: 'Not needed' }, humanId);
  const details = { card: expect.objectContaining({ taskIds: [askId, print] }) };
  expect(answer({})).toThrow(expect.objectContaining({ code: 'conflict', details }));
  expect(services.tasks.get(print)?.status).toBe('waiting');
});

test('putting a card off snoozes its ask and moves the follow-ups, or does neither', async () => {
  const { services, ids, print } = await waitingOnAsk();
  const [since, until] = [services.clock.now(), services.clock.now() + dayMs];
  services.tasks.mutate(print, ({ waitingOn }) => setFields(waitingOn!, { followedUp: true }));
  services.clock.advance(1000);
  expect(() => services.tasks.laterCard(ids, services.clock.now(), humanId)).toThrow('Snooze for');
  expect(services.tasks.get(print)?.waitingOn?.later).toBeUndefined();

  const resting = { waitingOn: { later: true, until, since } };
  expect(services.tasks.laterCard(ids, until, humanId)).toMatchObject([{ at: until }, resting, resting]);
  expect(services.tasks.get(print)?.waitingOn).not.toHaveProperty('followedUp');
});
