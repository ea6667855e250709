import { expect, test } from 'vitest';
import { StreamedCalls } from './chat-conversation.ts';

type Piece = [id: string | undefined, name: string | undefined, args: string | undefined, index?: number];

const two = ['a list {"n":1}', 'b read {"n":2}'];

// biome-ignore format: one case a line
test.each<[string, Piece[], string[]]>([
  ['numbered, in pieces', [['a', 'list', '', 0], [undefined, undefined, '{"n"', 0], [undefined, undefined, ':1}', 0], ['b', 'read', '{"n":2}', 1]], two],
  ['numbered, their pieces mixed', [['a', 'list', '{"n"', 0], ['b', 'read', '{"n":', 1], [undefined, undefined, ':1}', 0], [undefined, undefined, '2}', 1]], two],
  ['whole and without a number', [['a', 'list', '{"n":1}'], ['b', 'read', '{"n":2}']], two],
  ['all with the number 0', [['a', 'list', '{"n":1}', 0], ['b', 'read', '', 0], ['', '', '{"n":2}', 0]], two],
  ['with ids and names in each piece', [['a', 'list', '{"n"', 0], ['a', 'list', ':1}', 0], ['a', 'list', '', 0], ['b', 'read', '{"n":2}', 1]], two],
  ['with the same id and name', [['a', 'list', '{"n":1}', 0], ['a', 'list', '{"n":2}', 0]], ['a list {"n":1}', 'a list {"n":2}']],
  ['without ids', [['', 'list', '{"n":1}'], ['', 'read', '{"n":2}']], [' list {"n":1}', ' read {"n":2}']],
  ['without arguments', [['a', 'list', ''], ['b', 'list', undefined], ['c', 'read', '{}']], ['a list ', 'b list ', 'c read {}']],
])('calls that come %s', (_, pieces, expected) => {
  const calls = new StreamedCalls();
  for (const [id, name, args, index] of pieces) calls.add({ id, index, function: { name, arguments: args } });
  expect(calls.all.map((call) => `${call.id} ${call.name} ${call.arguments}`)).toEqual(expected);
});
