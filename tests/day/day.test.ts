import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { dayMs } from '../../common/time/durations.ts';
import { gate } from '../../fakes/model-server/steps.ts';
import { finger, mouse } from '../page/hands.ts';
import { choose as choosePreset } from '../page/models-page.ts';
import { uiFences } from '../page/scripted-chat.ts';
import { newestGroup, splitCall, through } from '../splits/splitting-company.ts';
import { filesHolding } from '../support/folder-files.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { companyInHand } from './company-in-hand.ts';
import { nextMorning } from './next-morning.ts';
import { googleCalendar, mailboxWithOneMail } from './outside-the-company.ts';
import { siteRepository, writeInWorktree } from './site-repository.ts';
import { choose, idle, teamOfModels } from './team-of-models.ts';

const letter = join(process.cwd(), 'runtime/media/samples/letter.pdf');
const password = 'Quokka-4711-wombat';

test.each([mouse, finger])('a company’s first day and the next morning, by $by', { timeout: 400_000 }, async (hand) => {
  const { model, play, told } = await teamOfModels();
  const calendar = await googleCalendar();
  const company = await companyInHand(hand, calendar.env);
  const { page, press, tap, field, region, open, say, reads, answer, runtime } = company;

  // The first run
  await press(/^Set up my team/);
  await press('API key');
  await choosePreset(page, 'Provider', /^Other/);
  await field('URL').fill(model.baseUrl);
  await field('API key').fill(model.key!);
  await press('Add');
  await press('Yes');
  await press('Continue');
  await field('Your name').fill('Anna Lind');
  await field('Company').fill('Studio North');
  await press('Start');
  await press('Skip');
  company.stayInThisChat();

  // The Manager hires an agent
  const mara = { name: 'Mara', role: 'Office assistant', instructions: 'I keep the office running.' };
  play('Manager', { tool: 'agents.create', args: mara }, `Mara takes them off your desk.${idle}`);
  await say('I drown in mail and papers', 'Mara takes them off your desk.');

  // She gets a task with a PDF
  play('router', choose('Mara'));
  play(
    'Mara',
    ({ news }) => ({ tool: 'files.read', args: { path: /stored at ([^)]+)\)/.exec(news)![1]! } }),
    ({ results }) => {
      const rent = /rent is (\d+ €)/.exec(results[0]!.text)?.[1];
      return { tool: 'tasks.update', args: { status: 'done', result: `It asks for ${rent} a month.` } };
    },
  );
  await open('/tasks');
  const chooser = page.waitForEvent('filechooser');
  await press('Add files');
  await (await chooser).setFiles(letter);
  await field('New task').fill('Read this letter');
  await press('Give');
  await tap(region('Asked by you').getByRole('button', { name: /Read this letter/ }));
  await reads('It asks for 900 € a month.');

  // A password, which no model and no file gets to see
  await company.backToChat();
  await press('Add');
  await tap(page.getByRole('menuitem', { name: 'Secret' }));
  await field('Name 1').fill('Mailbox');
  await field('Value 1').fill(password);
  await press('Attach');
  play('Manager', `I can use it, and never see it.${idle}`);
  await say('For our mail', 'I can use it, and never see it.');

  // A step that asks first
  const sign = join(tempFolder(), 'sign.txt');
  play('Manager', { tool: 'shell.exec', args: { command: `echo Open > ${sign}` } }, `The sign is up.${idle}`);
  await say('Put up the sign');
  await press('Allow once');
  await reads('The sign is up.');
  expect(readFileSync(sign, 'utf8')).toBe('Open\n');

  // A question, answered on the tasks page
  const hall = { type: 'choice', question: 'Which hall shall I book?', options: ['Foundry', 'Dock'], todo: true };
  const why = 'Both are free on 12 March, and the printer needs the address today.';
  play('Manager', `${why}\n\n${uiFences(hall)}${idle}`, `The Dock it is.${idle}`);
  await say('Book a hall', hall.question);
  await answer('Dock');
  await company.backToChat();
  await reads('The Dock it is.');

  // A mail, read and answered
  const mailbox = await mailboxWithOneMail();
  await open('/settings/apps');
  await press('Add email');
  await field('Email address').fill('anna@studio.example');
  await field('Password (Gmail, iCloud and Yahoo need an app password)').fill(password);
  for (const protocol of ['IMAP', 'SMTP'] as const) {
    await field(`${protocol} server (optional)`).fill(mailbox[protocol].host);
    await field(`${protocol} port`).fill(String(mailbox[protocol].port));
  }
  await press('Connect', page.getByRole('dialog'));
  await page.getByText(/^\d+ tools$/).waitFor();
  const reply = { id: mailbox.mailId, text: 'Yes, please hold it.' };
  play(
    'Manager',
    through('app.anna-studio-example.read', { id: mailbox.mailId }),
    ({ results }) =>
      results[0]!.text.includes('hold the hall') ? through('app.anna-studio-example.reply', reply) : '?',
    `Eva holds the hall.${idle}`,
  );
  await say('Answer the mail from the Dock');
  await page.getByRole('log').getByText(reply.text).waitFor();
  await answer('Allow once');
  await company.backToChat();
  await reads('Eva holds the hall.');
  expect(mailbox.sent()).toMatch(/RCPT TO:<eva@dock.example>.*Yes, please hold it\./s);

  // A meeting in the person's own calendar, though the PC loses its power meanwhile
  await open('/settings/calendar');
  await press('Connect', page.locator('.setting', { hasText: 'Connect Google Calendar' }));
  const signedIn = page.waitForEvent('popup');
  await press('Open the sign-in page');
  await signedIn;
  await page.getByText(/Synced just now/).waitFor();
  const begun = gate();
  play('Manager', () => {
    begun.open();
    return { hang: true };
  });
  await say('Plan a visit of the hall for tomorrow at ten');
  await begun.wait;
  await runtime().stop('SIGKILL');
  const start = `${new Date(Date.now() + dayMs).toISOString().slice(0, 10)} 10:00`;
  const meeting = through('calendar.meeting', { action: 'create', title: 'Visit the Dock', start });
  play('Manager', meeting, `It stands in your calendar.${idle}`);
  await company.startAgain();
  await reads('It stands in your calendar.');
  expect(calendar.titles()).toEqual(['Visit the Dock']);

  // A job in two parts, merged in a git repository
  const site = siteRepository(join(runtime().data, 'workspace', 'site'));
  const manager = (await runtime().call('agents.list')).find(({ name }) => name === 'Manager')!;
  await runtime().call('agents.setHome', { agentId: manager.id, home: site.folder });
  const merge = (idx: number) => async () =>
    through('agents.split_merge', { groupId: (await newestGroup(runtime())).id, idx, action: 'merge' });
  const parts = ['Menu', 'Prices'].map((title) => ({ title, worktree: true }));
  play('Manager', splitCall(parts, { wait: true }), merge(1), merge(2), `The site has both.${idle}`);
  play('Menu', writeInWorktree('menu.txt', 'Soup\n'), 'The menu stands.');
  play('Prices', writeInWorktree('prices.txt', 'Soup 5\n'), 'The prices stand.');
  await say('Put the menu and the prices on the site', 'The site has both.');
  expect(site.files()).toEqual(['index.txt', 'menu.txt', 'prices.txt']);

  // Something to remember, and an account at its limit
  const note = { title: 'Coffee', text: 'Anna takes it black.', description: 'How Anna takes her coffee.' };
  play('Manager', { tool: 'memory.write', args: note }, `Noted.${idle}`);
  await say('I take my coffee black', 'Noted.');
  play('Manager', { status: 429, message: 'Limit reached.', headers: { 'retry-after': '36000' } });
  await say('Order me a coffee for tomorrow', 'The usage limit of this account was reached.');
  await page.getByText('Work is waiting: no AI model can run it.').waitFor();

  // A backup, which the evening needs at once
  await open('/settings/about');
  await press('Back up');
  await page.getByText(/^Saved /).waitFor();
  rmSync(join(runtime().data, 'memory'), { recursive: true });
  const backups = join(runtime().data, 'backups');
  await field('Backup folder').fill(join(backups, readdirSync(backups)[0]!));
  await press('Restore');
  await press('Restore', page.getByRole('dialog'));
  await page.getByText(/^Ready: /).waitFor();
  await runtime().stop();

  // The next morning, the limit is over and the note is back
  play('Manager', through('memory.read', { path: `agents/${manager.id}/coffee.md` }), ({ results }) =>
    results[0]!.text.includes(note.text) ? `One black coffee is ordered.${idle}` : 'How do you take it?',
  );
  await page.clock.setSystemTime(Date.now() + dayMs);
  await company.startAgain(nextMorning);
  await reads('One black coffee is ordered.');

  await runtime().stop();
  expect(filesHolding(runtime().data, password)).toEqual([]);
  expect(told()).not.toContain(password);
  // Small decisions would rather run on a Codex plan, and the log says once that there is none.
  expect(runtime().problems()).toMatchObject([{ msg: 'helper calls left the helper default' }]);
});
