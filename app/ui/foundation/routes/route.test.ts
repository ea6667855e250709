import { expect, test } from 'vitest';
import { parseRoute, type Route, routeHash, splitToken } from './route.ts';

test.each<[string, Route]>([
  ['#/chat/a%2Fb', { view: 'chat', id: 'a/b' }],
  ['#/chats', { view: 'chats' }],
  ['#/calls/c', { view: 'calls', chat: 'c' }],
  ['#/tasks', { view: 'tasks' }],
  ['#/tasks/1.2.3?date=2025-02-28&owner=o', { view: 'tasks', task: '1.2.3', date: '2025-02-28', owner: 'o' }],
  ['#/team/person/new', { view: 'team', addPerson: true }],
  ['#/team/person/p', { view: 'team', personId: 'p' }],
  ['#/team/a/split/s', { view: 'team', agentId: 'a', splitId: 's' }],
  ['#/team/a/work', { view: 'team', agentId: 'a', work: true }],
  ['#/team/a/prompt', { view: 'team', agentId: 'a', prompt: true }],
  ['#/settings/models/stt', { view: 'settings', section: 'models', row: 'stt' }],
])('%s is read and written', (hash, route) => {
  expect(parseRoute(hash)).toStrictEqual(route);
  expect(routeHash(route)).toBe(hash);
});

test.each<[string, Route]>([
  ['', { view: 'tasks' }],
  ['#/chat', { view: 'chats' }],
  ['#chat/%E0%A4%A', { view: 'chat', id: '%E0%A4%A' }],
  ['#/settings/agents', { view: 'team' }],
  ['#/tasks/no-id?task=x&date=2025-02-30', { view: 'tasks', task: 'x' }],
])('%j is read leniently', (hash, route) => {
  expect(parseRoute(hash)).toStrictEqual(route);
});

test.each([
  ['#token=abc', 'abc', ''],
  ['#/chat/c?token=a%2Bb', 'a+b', '#/chat/c'],
  ['#/tasks?token=abc&owner=o', 'abc', '#/tasks?owner=o'],
  ['#/chat/mytoken=abc', undefined, '#/chat/mytoken=abc'],
])('the token of %s', (hash, token, rest) => {
  expect(splitToken(hash)).toEqual({ token, rest });
});
