import { expect, test } from 'vitest';
import { meantBy, toldApart } from './named.ts';

const chats = [
  { id: 'c1', name: 'Holiday', people: 'Anna' },
  { id: 'c2', name: 'holiday ', people: 'Ben' },
  { id: 'c3', name: 'Taxes', people: 'Anna' },
];
const nameOf = ({ name }: { name: string }) => name;

test('a name that fits two things names neither, and an id always names its own', () => {
  expect(meantBy('Taxes', chats, nameOf)).toEqual({ is: 'one', thing: chats[2] });
  expect(meantBy('Holiday', chats, nameOf)).toEqual({ is: 'several', things: [chats[0], chats[1]] });
  expect(meantBy('c2', chats, nameOf)).toEqual({ is: 'one', thing: chats[1] });
  for (const said of ['Holiday (c2)', '@Taxes (c3)', '@taxes']) {
    expect(meantBy(said, chats, nameOf)).toMatchObject({ is: 'one', thing: chats[said.includes('c2') ? 1 : 2] });
  }
  for (const said of [' ', '@', 'Holidays']) expect(meantBy(said, chats, nameOf)).toEqual({ is: 'none' });
});

test('namesakes are told apart by what differs, and others stay as short as they are', () => {
  const kind = () => 'chat';
  expect(toldApart(chats, nameOf, [kind, ({ people }) => people])).toEqual([
    'Holiday · Anna',
    'holiday  · Ben',
    'Taxes',
  ]);
});
