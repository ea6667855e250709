import { expect, onTestFinished, test } from 'vitest';
import type { Agent } from '../../../common/records/agent.ts';
import type { FloorWish, LiveCallAgent } from '../../../common/records/call.ts';
import type { Member } from '../../../common/records/conversation.ts';
import type { Person } from '../../../common/records/person.ts';
import type { Chat } from '../data/chats/chat-store.ts';
import { agentList, peopleList } from '../data/organisation.ts';
import { readAudioRoutes, soundButtonText } from './audio/audio-routes.ts';
import { floorRows } from './in-call/floor-panel.tsx';
import { nameOfCall } from './labels/name-of-call.ts';
import { companyMemberRows } from './sheet/member-rows.ts';
import { callLabel } from './sheet/sheet-texts.ts';

test.each([
  [{ routes: ['earpiece', 'speaker'], current: 'earpiece' }, 'Sound: Phone – tap for Speaker'],
  [{ routes: ['earpiece', '', 7, 'car'], current: 'car' }, 'Sound: Car – tap for Phone'],
  [{ routes: ['earpiece', 'speaker'], current: 'gone' }, 'Sound: Gone – tap for Phone'],
  [{ routes: ['speaker'], current: 'speaker' }, 'Sound'],
  [{ routes: 'speaker' }, 'Sound'],
])('a phone whose sound can go to %j offers "%s"', (message, text) => {
  expect(soundButtonText(readAudioRoutes(message))).toBe(text);
});

test('whoever speaks is neither next nor waits for a turn', () => {
  const agents = ['ann', 'bob'].map((agentId) => ({
    agentId,
    name: agentId.toUpperCase(),
    speaking: agentId === 'ann',
  }));
  const wish = (agentId: string) => ({ agentId, about: '' }) as FloorWish;
  const state = { agents: agents as LiveCallAgent[], floor: { next: wish('ann'), queue: [], aiChain: 0 } };
  expect(floorRows(state)).toEqual({ next: undefined, wanting: [] });
  const floor = { next: wish('bob'), queue: [wish('ann'), wish('cleo')], aiChain: 0 };
  const { next, wanting } = floorRows({ ...state, floor });
  expect([next, ...wanting].map((row) => row?.name)).toEqual(['BOB', 'cleo']);
});

test.each([
  [{ name: 'Ava', wholeSystem: false, picked: [] }, 'Call Ava'],
  [{ name: 'Ava', wholeSystem: true, picked: ['Ben'] }, 'Call Ben'],
  [{ wholeSystem: false, picked: ['Ava', 'Ben', 'Cleo'] }, 'Call Ava, Ben and Cleo'],
  [{ wholeSystem: false, picked: ['Ava', 'Ben', 'Cleo', 'Dan'] }, 'Call Ava, Ben and 2 more'],
  [{ wholeSystem: true, picked: [] }, 'Call everyone'],
])('the call of %j is started by "%s"', (called, label) => {
  expect(callLabel(called)).toBe(label);
});

test('a member’s PC offers to call nobody of the company together, where none of them would hear of it', () => {
  onTestFinished(() => {
    for (const list of [peopleList, agentList]) list.value = [];
  });
  agentList.value = [{ id: 'otto' }, { id: 'mara', ofCompany: true }].map((one) => ({ ...one, name: one.id }) as Agent);
  const people = [{ id: 'eva' }, { id: 'owner', fromEmployer: true }];
  peopleList.value = people.map((one) => ({ ...one, name: one.id, status: 'active' }) as Person);
  expect(companyMemberRows().map(({ id }) => id)).toEqual(['otto', 'eva']);
});

test('a call in the chat that all such calls share goes by who is in it', () => {
  onTestFinished(() => void (agentList.value = []));
  agentList.value = ['Ava', 'Ben'].map((name) => ({ id: name.toLowerCase(), name }) as Agent);
  const chat = { title: 'Calls', settings: { calls: true }, members: [] as Member[] } as Chat;
  expect(nameOfCall(chat, ['ava', 'ben'])).toBe('Ava and Ben');
  expect([nameOfCall(chat, []), nameOfCall(undefined, ['ava'])]).toEqual(['Calls', 'Call']);
});
