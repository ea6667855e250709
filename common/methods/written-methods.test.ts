import { expect, test } from 'vitest';
import { onMembersPc } from './members-pc.ts';
import { writtenMethods } from './written-methods.ts';

/** Nobody else waits for what comes of these, so a PC that is out of the company does them, too. */
const forNobodyElse = `
  chats.direct chats.delete chats.markRead messages.stop notes.get blocks.state blocks.event blocks.file todos.typed
  agents.newPortrait agents.export agents.core agents.prompt agents.setHuman agents.setHome chats.connectExternal`;

test('a method by which people write is refused where it would reach nobody, or was decided to be for nobody else', () => {
  const written = /^(?:chats|messages|notes|blocks|tasks|todos|agents|spaces)\./;
  const changing = Object.entries(onMembersPc).filter(([method, fate]) => fate !== 'reads' && written.test(method));
  const others = changing.flatMap(([method]) => (writtenMethods.has(method) ? [] : method));
  expect(others).toEqual(forNobodyElse.trim().split(/\s+/));
});
