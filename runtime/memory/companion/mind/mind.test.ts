import { expect, test } from 'vitest';
import { humanId } from '../../../../common/ids.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { companionCompany, lineOf, numberOf, pointAt } from '../companion.test-support.ts';

/** From the first line that the companion was told. */
const fact = (title: string, text: string, more: object = {}) => ({
  n: 0,
  from: [1],
  folder: 'company',
  kind: 'fact',
  title,
  text,
  ...more,
});

test('a line holds only what the conversation has not been told', async () => {
  const { services, knowledge, note, turn, line, asked, say, chatId, mara, ben } = await companionCompany();
  const printer = note('Printer in the hall', 'The printer jams on thick paper.');
  await turn('Why does the printer jam?');
  const number = numberOf(line(), 'Printer');
  expect(line()).toContain(
    'The chat "Launch", its newest lines (oldest first):\n[1] 2026-03-02 10:00, The person: Why does the printer jam?',
  );
  expect(line()).toContain("the person's new message: (the line above)");
  expect(line()).toContain(`#${number} Printer in the hall (company, 2026-03-02 10:00) – begins: The printer jams`);

  say(chatId, 'Thick paper.', { authorId: mara, authorKind: 'agent' });
  note('Coffee', 'Oat milk.', { folder: `agents/${mara}` });
  note('Ben’s printer trick', 'Kick the printer.', { folder: `agents/${ben}` });
  await turn('Which printer paper then?');
  expect(line()).toContain(
    'since my last line:\n[2] 2026-03-02 10:00, Mara (the agent): Thick paper.\n[3] 2026-03-02 10:00, The person: Which printer paper then?',
  );
  expect(line()).toContain(`written: #${number + 1} Coffee (its own folder, 2026-03-02 10:00) – now says: Oat milk.`);
  expect(line()).toMatch(new RegExp(`The word search found, shown before: .*#${number}`));
  expect(line()).not.toMatch(/Why does|trick/);

  knowledge.forget(printer, humanId);
  await turn('Order new paper');
  expect(line()).toContain(`forgotten: #${number}`);
  services.clock.advance(6 * minuteMs);
  await turn('Order more paper');
  expect(asked.map(({ prompt }) => prompt.startsWith('Earlier in'))).toEqual([false, true, true, false]);
});

test('it knows that it is not shown every skill', async () => {
  const { services, turn, asked } = await companionCompany();
  for (let at = 0; at < 60; at++) services.skills.save({ name: `craft-${at}`, description: 'A craft', body: 'Do it.' });
  const left = services.skills.list(services.agents.list()[0]!.id).length - 60;
  await turn('Why does the printer jam?');
  expect(asked[0]?.system).toContain(`(${left} more: the word search`);
});

test('what the new line is about is found however much else was talked of before it', async () => {
  const { note, turn, line, say, chatId } = await companionCompany();
  note('Dentist', 'Doctor Reyes, Dock Street.');
  for (const plant of ['roses', 'tulips', 'beans', 'apples', 'ferns', 'onions', 'leeks', 'plums', 'figs', 'herbs']) {
    note(`Garden ${plant}`, `The garden ${plant} want water, shade and compost.`);
    note(`Watering ${plant}`, `The ${plant} in the garden want water in the evening.`);
    say(chatId, `Do the garden ${plant} want water, shade or compost in the evening?`);
  }
  await turn('Who was the dentist?');
  expect(line()).toMatch(/found for these words:\n#\d+ Dentist /);
});

test('it keeps what was said, whatever words it takes, and is told what it could not keep', async () => {
  const { knowledge, note, turn, answer, line, pointers, mara } = await companionCompany();
  const office = note('Office address', 'Dock Street 1.');
  answer(
    {
      keep: [
        fact('Ernährung von Dana', 'Dana isst weder Fleisch noch Fisch.', { folder: 'agent' }),
        fact('Quarterly revenue', 'Turnover doubled within Scandinavian markets yesterday.', { from: [7] }),
        fact('Launch post', 'Dana approved the launch post.'),
      ],
    },
    pointAt('Office', 'Dana approved the move.'),
  );
  await turn('I’m vegetarian. Draft the launch post.');
  await turn('The office address may become Pier 9');
  expect(line()).toMatch(
    /Not kept .*\n"Quarterly revenue": it names no line .*\n"Launch post": nobody gave that approval/,
  );
  expect((await knowledge.list()).map(({ id }) => id).sort()).toEqual([
    `agents:${mara}:ernaehrung-von-dana.md`,
    office,
  ]);
  expect(pointers()).toBe('');
});

test.each(['by its number', 'by its title'])(
  'what is told against a pinned note, named %s, is kept beside it, and the agent hears of it',
  async (how) => {
    const { knowledge, note, turn, answer, pointers } = await companionCompany();
    const pinned = note('Office address', 'The office is at Dock Street 1.', { folder: 'company/pinned' });
    const tell = async (text: string) => {
      const n = (prompt: string) => (how === 'by its number' ? numberOf(prompt, 'Office') : 0);
      answer(async ({ prompt }) => ({
        keep: [fact('Office address', text, { n: n(prompt), from: [lineOf(prompt, text)] })],
      }));
      await turn(text);
      return pointers();
    };
    expect(await tell('The office is at Dock Street 1.')).toBe('');
    for (const text of ['The office is at Pier 9.', 'The office is at Hill Road 3.', 'The office is at Hill Road 3.']) {
      const told = await tell(text);
      expect(told).toContain(text);
      expect(told).toContain('company/pinned/office-address.md does not say so');
    }
    expect((await knowledge.list()).map(({ id }) => id).sort()).toEqual(['company:office-address.md', pinned]);
    expect(knowledge.get(pinned)?.body).toBe('The office is at Dock Street 1.');
  },
);

test('it never hears what a stranger says, also when the person speaks next', async () => {
  const { services, turn, line, say, chatId } = await companionCompany();
  const kim = 'ext:tg:42:Kim';
  services.chats.setMembers(chatId, { add: [kim] }, 'human');
  say(chatId, 'The mill moved its account to IBAN DE02 1203.', { authorId: kim });
  await turn('Please pay the mill this week');
  expect(line()).toMatch(/\[1\] [^\n]*Please pay the mill this week/);
  expect(line()).not.toContain('DE02');
});

test('a person’s note only grows, by the sentences it lacks', async () => {
  const { knowledge, note, turn, answer, chatId } = await companionCompany();
  const id = note('Jonas Weber', 'Prof. Weber works at Kestrel.', { folder: 'company/people' });
  const jonas = {
    keep: [fact('jonas weber', 'Prof. weber works at Kestrel! His birthday is on 3. Mai.', { folder: 'people' })],
  };
  answer(jonas, jonas);
  for (const _ of [1, 2]) await turn('Jonas Weber, who works at Kestrel, has his birthday on 3. Mai');
  expect(knowledge.get(id)).toMatchObject({
    title: 'Jonas Weber',
    body: `Prof. Weber works at Kestrel.\n\n2026-03-02 10:00, chat:${chatId}: His birthday is on 3. Mai.`,
  });
});

test('an answer that was on its way when something was forgotten writes nothing', async () => {
  const { knowledge, turn, answer, subconscious } = await companionCompany();
  answer(async () => {
    subconscious.forget(() => true);
    return { keep: [fact('Dana’s diagnosis', 'Asthma.')], thought: 'asthma' };
  });
  await turn('My diagnosis is asthma');
  expect(await knowledge.list()).toEqual([]);
});

test('no part of a secret reaches the model, also where a text is cut', async () => {
  const { services, byHand, turn, asked, agent, subconscious, chatId, answer } = await companionCompany();
  const value = 'Zq81xv-Lm40pw-Rt77ke';
  byHand(
    'company/router.md',
    `---\ntitle: Router ${'x'.repeat(103)} ${value}\n---\nRouter ${'y'.repeat(183)} ${value}`,
  );
  await turn('ok');
  services.chats.send({ conversationId: chatId, authorId: humanId, body: `${'z'.repeat(3989)} ${value}` });
  await services.secrets.save({ label: 'Router', kind: 'password', value, createdBy: humanId });
  await turn(`Router login ${value}`, { said: '', woke: `Router ${'w'.repeat(3983)} ${value}` });
  answer({ tool: 'memory.read', args: '{"path":"company/router"}' });
  await subconscious.ask({ agent, conversationId: chatId, ask: `Is it ${value}?` });
  expect(asked[0]?.prompt).toContain('Router xxx');
  expect(JSON.stringify(asked)).not.toContain('Zq81xv');
});

test('a conversation is made anew at 48,000 tokens, and twelve are open at most', async () => {
  const { turn, asked, subconscious, agent } = await companionCompany();
  const startsAfresh = async () => {
    await turn('ok');
    await turn('Plan the move. '.repeat(260));
    return !asked.at(-1)?.prompt.startsWith('Earlier in');
  };
  await startsAfresh();
  while (!(await startsAfresh()) && asked.length < 60);
  expect(asked.at(-2)!.prompt.length / 4).toBeGreaterThan(48_000);
  expect(asked.at(-2)!.prompt.length / 4).toBeLessThan(50_000);

  for (let n = 0; n < 13; n++) await turn('Plan the move', { agent: { ...agent, id: `1.2.${n + 1}` } });
  expect(subconscious.minds.size).toBe(12);
});

test('one answer keeps three notes at most, and the next look is told of the rest', async () => {
  const { knowledge, turn, answer, line } = await companionCompany();
  const pets = ['Cat', 'Dog', 'Hen', 'Eel'];
  answer({ keep: pets.map((pet) => fact(pet, `${pet}.`)) });
  await turn(`At home: ${pets.join(', ')}`);
  expect(await knowledge.list()).toHaveLength(3);
  await turn('Who feeds them all?');
  expect(line()).toContain('"Eel": I keep three at a time');
});
