import { expect, test } from 'vitest';
import { randomNumbers } from '../support/random-numbers.ts';
import { newProfile, openPage, phoneScreen } from './browser.ts';
import { ChatPage, openFirstChat } from './chat-page.ts';
import { FaultyLink } from './faulty-link.ts';

// For a long run: RUNS=50 FIRST_RUN=1000 npx vitest run --project page tests/page/random-hands.test.ts
const [count, first] = [Number(process.env.RUNS ?? 1), Number(process.env.FIRST_RUN ?? 1)];
const steps = 30;
const calmMs = 400;

test.each(Array.from({ length: count }, (_, run) => first + run))(
  'two devices with bad links lose nothing that was typed and do nothing twice: seed %i',
  async (seed) => {
    const random = randomNumbers(seed);
    const pick = <Item>(items: readonly Item[]) => items[random(items.length)]!;
    const { runtime, chatId, ...desk } = await openFirstChat({ paused: true });
    const profile = await newProfile(phoneScreen);
    const link = await FaultyLink.into(profile);
    const page = await openPage(runtime, { route: `/chat/${chatId}`, profile });
    const phone = { page, link, chat: new ChatPage(page) };
    const devices = { desk, phone };
    const log: string[] = [];
    const typed: string[] = [];
    const given: string[] = [];
    const sent: string[] = [];

    async function send(name: keyof typeof devices): Promise<void> {
      const { chat } = devices[name];
      await chat.page.getByRole('button', { name: 'Send', exact: true }).click();
      await expect.poll(() => chat.field.inputValue(), { message: trouble() }).toBe('');
    }
    const trouble = () => `seed ${seed}:\n${log.join('\n')}`;
    const actions = {
      async type(name: keyof typeof devices) {
        const { field } = devices[name].chat;
        const word = `word${typed.push(`word${typed.length + 1}`)}`;
        // A command may still be on its way out of the other device's composer.
        const before = (await field.inputValue()).replace(/^\/.*/, '');
        await field.fill(`${before} ${word}`.trim());
        return word;
      },
      async send(name: keyof typeof devices) {
        const words = await devices[name].chat.field.inputValue();
        if (!words || words.startsWith('/')) return 'nothing';
        sent.push(words);
        await send(name);
        return words;
      },
      async giveTask(name: keyof typeof devices) {
        const { chat, link } = devices[name];
        if ((await chat.field.inputValue()) || link.isDown || link.deaf) return 'not now';
        const task = `task${given.push(`task${given.length + 1}`)}`;
        await chat.field.fill(`/todo ${task}`);
        await send(name);
        return task;
      },
      cut: (name: keyof typeof devices) => devices[name].link.cut(),
      deafen: async (name: keyof typeof devices) => void (devices[name].link.deaf = true),
      mend: async (name: keyof typeof devices) => devices[name].link.mend(),
      async reload(name: keyof typeof devices) {
        await devices[name].page.reload();
        await devices[name].chat.field.waitFor();
      },
      rest: () => new Promise<void>((done) => setTimeout(done, 2 * calmMs)),
    };
    const kinds = Object.keys(actions) as (keyof typeof actions)[];

    for (let step = 0; step < steps; step++) {
      const [what, who] = [pick([...kinds, 'type', 'type', 'send'] as const), pick(['desk', 'phone'] as const)];
      log.push(`${who} ${what} ${(await actions[what](who)) ?? ''}`);
    }
    for (const { link } of Object.values(devices)) {
      await link.cut();
      link.mend();
    }
    // What both have sent of one draft is one line.
    const lines = [...new Set(sent)].toSorted();
    const shown = () => Promise.all(Object.values(devices).map(({ chat }) => chat.settled()));
    await expect
      .poll(async () => (await shown()).map((texts) => texts.toSorted()), { message: trouble() })
      .toEqual([lines, lines]);
    const [onDesk, onPhone] = await shown();
    expect(onDesk, trouble()).toEqual(onPhone);
    const inComposers = () => Promise.all(Object.values(devices).map(({ chat }) => chat.field.inputValue()));
    const isOut = (text: string) => text.startsWith('/') || sent.includes(text);
    await expect.poll(async () => (await inComposers()).filter(isOut), { message: trouble() }).toEqual([]);
    const left = await inComposers();
    const all = [...sent, ...left, ...Object.values((await runtime.call('ui.state')).drafts)].join(' ').split(' ');
    expect(
      typed.filter((word) => !all.includes(word)),
      trouble(),
    ).toEqual([]);
    const tasks = (await runtime.call('tasks.list', {})).map(({ title }) => title);
    expect(tasks.filter((title) => title.startsWith('task')).toSorted(), trouble()).toEqual(given.toSorted());
  },
  300_000,
);
