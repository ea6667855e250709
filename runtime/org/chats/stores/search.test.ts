import { expect, test } from 'vitest';
import { testCompany } from '../../../../tests/support/test-company.ts';

test('search finds German and English words however they are spelled or bent', async () => {
  const { services, chat, say, ben } = await testCompany();
  const room = chat([ben]);
  const german = say(room, 'Bitte die Rechnung für die Hauptstraße prüfen');
  const english = say(room, 'We meet at the café', {
    attachments: [{ fileId: 'f', name: 'Übersicht.pdf', mime: 'application/pdf', size: 1 }],
  });
  const queries = {
    [german.id]: ['Rechnungen PRÜFEN', 'pruefen', 'prufen', 'hauptstrasse', '"rechn* (bitte'],
    [english.id]: ['meeting', 'cafe', 'uebersicht'],
    '': ['Rechnung café', '!!!', 'NEAR'],
  };
  for (const [id, texts] of Object.entries(queries)) {
    for (const text of texts)
      expect(
        services.chats
          .search(text)
          .map(({ message }) => message.id)
          .join(),
        text,
      ).toBe(id);
  }
  expect(services.chats.search('Rechnung')[0]?.snippet).toBe(german.body);
});

test('a word is found inside longer ones too, behind the lines that have it by itself', async () => {
  const { services, chat, say, ben } = await testCompany();
  const room = chat([ben]);
  for (const text of ['Wo ist der Schlüssel?', 'Der Kellerschlüssel liegt bei Opa', 'Der Keller ist offen'])
    say(room, text);
  services.tasks.create({ title: 'Kellerschlüssel holen', assigneeKind: 'human', createdBy: 'human' });
  const found = (text: string) => services.chats.search(text).map(({ message }) => message.seq);
  expect([found('schluessel'), found('Schlüssel Keller'), found('Kell ist')]).toEqual([[1, 2], [2], [3]]);
  expect(services.tasks.list({ search: 'schlüssel' })).toHaveLength(1);
});

test('the index follows streaming, edits, removals and deleted chats', async () => {
  const { services, chat, say, ben } = await testCompany();
  const room = chat([ben]);
  const found = (text: string) => services.chats.search(text).length;
  const indexed = () => services.db.get('SELECT count(*) AS rows FROM messages_fts')?.rows;

  services.chats.status(room, { type: 'note', text: 'Birnen' });
  const streamed = services.chats.postAgentMessage(room, ben, undefined, { body: 'Birnen', state: 'streaming' });
  expect(found('birnen')).toBe(0);
  services.chats.messageStore.update({ ...streamed, state: 'final' });
  expect(found('birnen')).toBe(1);

  const { id } = say(room, 'Äpfel');
  services.chats.edit(id, 'Kirschen', 'human');
  expect([found('aepfel'), found('kirsche')]).toEqual([0, 1]);
  services.chats.removeMessage(id, 'human');
  expect([found('kirsche'), indexed()]).toEqual([0, 1]);
  services.chats.remove(room);
  expect(indexed()).toBe(0);
});

test("search keeps to one chat or to a member's chats, the newest of equal hits first", async () => {
  const { services, chat, say, ben, ida } = await testCompany();
  const [bens, idas, left] = [chat([ben]), chat([ida]), chat([ben, ida])] as const;
  for (const room of [bens, idas, left]) say(room, 'Budget');
  services.chats.setMembers(left, { remove: [ben] }, 'human');
  const chatsOf = (options: object) =>
    services.chats.search('budget', options).map(({ message }) => message.conversationId);
  expect(chatsOf({ limit: 2 })).toEqual([left, idas]);
  expect(chatsOf({ conversationId: idas })).toEqual([idas]);
  expect(chatsOf({ memberId: ben })).toEqual([bens]);
});

test('a find in an ask shows its words, not the code around them', async () => {
  const { services, chat, say, ben } = await testCompany();
  const fields = [{ name: 'card', label: 'Card number', kind: 'text' }];
  const ask = { type: 'form', title: 'Your sign-in for the library?', fields };
  say(chat([ben]), `I need it once.\n\n\`\`\`ui\n${JSON.stringify(ask)}\n\`\`\``);
  expect(services.chats.search('library')[0]?.snippet).toBe(
    'I need it once. Your sign-in for the library? · Card number',
  );
});
