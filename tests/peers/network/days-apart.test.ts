import { expect } from 'vitest';
import { dayMs, minuteMs } from '../../../common/time/durations.ts';
import { openPage } from '../../page/browser.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { linesIn, say, soon } from './company-calls.ts';
import { type Host, Lab, onHosts } from './lab.ts';
import { SyncedPc } from './synced-pc.ts';
import { joinCompany, otherPc, setUp } from './two-homes.ts';

const monday = 2;

onHosts('two PCs that are apart from Monday to Wednesday have in the end all that was done on each, once', async () => {
  const [lab, projects] = [new Lab(), tempFolder()];
  const [home, laptop] = [new SyncedPc(lab, 'home', projects), new SyncedPc(lab, 'laptop', projects)];
  const both = [home, laptop];
  /** Wednesday is today. */
  const turnTo = (pc: SyncedPc, daysAgo: number) => pc.setClock((-daysAgo * dayMs) / minuteMs);
  const nextMorning = async (pc: SyncedPc, daysAgo: number) => {
    turnTo(pc, daysAgo);
    await pc.update();
  };
  for (const pc of both) turnTo(pc, monday);
  await Promise.all(both.map((pc) => pc.start()));
  await setUp(home.runtime, 'Dana');
  await joinCompany(laptop.runtime, home.runtime, 'myId');
  const [manager] = await home.runtime.call('agents.list');
  const { id: trip } = await home.runtime.call('chats.create', { title: 'Trip', agentIds: [manager!.id] });
  const answers = async ({ runtime }: SyncedPc) =>
    (await linesIn(runtime, trip)).filter((line) => line.startsWith('Echo:')).join('\n');
  const work = async ({ runtime, host }: SyncedPc, day: string) => {
    await say(runtime, trip, `${day} at ${host}`);
    await runtime.call('tasks.create', { title: `${day} at ${host}` });
  };
  const remindAt = new Date(Date.now() - dayMs + minuteMs).toISOString();
  const reminder = JSON.stringify({ text: 'Look at the map', at: remindAt });
  await say(home.runtime, trip, `[[tool:tasks.remind ${reminder}]]`);
  await expect.poll(() => linesIn(laptop.runtime, trip), soon).toHaveLength(2);

  lab.cut('laptop');
  for (const day of ['Monday', 'Tuesday']) {
    if (day === 'Tuesday') await Promise.all(both.map((pc) => nextMorning(pc, 1)));
    for (const pc of both) await work(pc, day);
    await expect.poll(() => answers(home), soon).toContain(`${day} at home`);
  }

  // When they meet again, both have new addresses.
  await nextMorning(home, 0);
  await work(home, 'Wednesday');
  await expect.poll(() => answers(home), soon).toContain('Wednesday at home');
  await nextMorning(laptop, 0);
  for (const [at, { host }] of both.entries()) {
    lab.run(host, 'ip', 'addr', 'flush', 'dev', 'eth0');
    lab.run(host, 'ip', 'addr', 'add', `192.168.1.${20 + at}/24`, 'brd', '+', 'dev', 'eth0');
  }
  lab.plug('laptop');
  await expect.poll(async () => (await otherPc(home.runtime))?.status, soon).toBe('online');
  await expect.poll(() => answers(laptop), soon).toContain('Tuesday at laptop');

  const done = ['Monday at home', 'Monday at laptop', 'Tuesday at home', 'Tuesday at laptop', 'Wednesday at home'];
  const dated = expect.stringMatching(/^\w+ \d+ \w+( \d{4})?$/);
  // Each shows first what it has known for longer.
  const headings: Partial<Record<Host, unknown[]>> = {
    home: [dated, 'Yesterday', 'Today', dated, 'Yesterday', 'Today'],
    laptop: [dated, 'Yesterday', dated, 'Yesterday', 'Today'],
  };
  for (const pc of both) {
    const titles = pc.runtime.withData((db) =>
      db.all("SELECT title FROM tasks WHERE title LIKE '% at %' ORDER BY title"),
    );
    expect(titles.map((task) => task.title)).toEqual(done);
    const lines = await linesIn(pc.runtime, trip);
    expect(lines.filter((line) => done.includes(line)).sort()).toEqual(done);
    const said = await answers(pc);
    expect(done.filter((line) => said.split(`] ${line}`).length === 2)).toEqual(done);
    expect(said.split('Look at the map')).toHaveLength(2);

    const page = await openPage(pc.runtime, { route: `/chat/${trip}` });
    await page.getByText('Tuesday at laptop', { exact: true }).waitFor();
    expect(await page.locator('.day-heading').allTextContents()).toEqual(headings[pc.host]);
  }
});
