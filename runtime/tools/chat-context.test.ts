import { expect, test } from 'vitest';
import { testCompany } from '../../tests/support/test-company.ts';
import { currentToolChat, displayNameOf, requireToolChat } from './chat-context.ts';
import { memberIdProblem } from './resolve-members.ts';

test('a tool acts in the given chat, else in that of its run or its parent run, and only as a member', async () => {
  const { services, chat, ben, ida } = await testCompany();
  const [own, foreign, todoList] = [chat([ben]), chat([ida]), chat([ben], { settings: { system: 'todo' } })];
  const context = { services, agent: { id: ben } };

  expect(requireToolChat({ ...context, split: { parentConversationId: own } })).toBe(own);
  expect(requireToolChat({ ...context, conversationId: own }, foreign, { mustBeMember: false })).toBe(foreign);
  expect(() => requireToolChat(context)).toThrow('This run is in no chat.');
  expect(() => requireToolChat(context, 'gone')).toThrow('Chat gone not found.');
  expect(() => currentToolChat(context, foreign)).toThrow(`I am not a member of chat ${foreign}.`);
  const current = [own, foreign, todoList].map((conversationId) => currentToolChat({ ...context, conversationId }));
  expect(current).toEqual([own, undefined, undefined]);
});

test('members are named and checked by their kind', async () => {
  const { services, ben, ann } = await testCompany();
  const context = { services, agent: services.agents.require(ben) };
  const read = (id: string) => [displayNameOf(context, id), memberIdProblem(context, id)];
  expect(['human', ben, ann, 'per_gone0000', 'zed'].map(read)).toEqual([
    ['Human', undefined],
    ['Ben', undefined],
    ['Ann', undefined],
    ['per_gone0000', 'per_gone0000 is not a person of the organisation (any more).'],
    ['zed', 'Unknown agent zed.'],
  ]);
  // On the PC of a member of another company.
  services.kv.set('company.employer', 'facts', { people: [{ id: 'owner', name: 'Dana', ceo: true }] }, 0);
  expect(memberIdProblem(context, 'owner')).toMatch(/^Dana is in the company that .* works for/);
});
