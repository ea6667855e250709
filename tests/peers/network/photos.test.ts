import { randomBytes } from 'node:crypto';
import { expect } from 'vitest';
import { mebibyte } from '../../../common/sizes.ts';
import { chatWith, linesIn, say, soon } from './company-calls.ts';
import { Lab, onHosts } from './lab.ts';
import { joinCompany, otherPc, setUp } from './two-homes.ts';

const line = 'tc qdisc add dev eth0 root tbf rate 20mbit burst 64kb latency 300ms';
const photos = 10;

onHosts(
  'photos go to a new PC over a slow line, and whoever talks or opens one of them waits for no others',
  async () => {
    const lab = new Lab();
    const [home, laptop] = await Promise.all([lab.launch('home'), lab.launch('laptop')]);
    await setUp(home, 'Dana');
    const { id } = await home.call('agents.create', { name: 'Mara' });
    const chatId = await chatWith(home, id);
    const ids: string[] = [];
    for (let nth = 0; nth < photos; nth++) {
      const dataBase64 = randomBytes(3 * mebibyte).toString('base64');
      const { id: fileId } = await home.call('files.upload', { name: `${nth}.jpg`, dataBase64 });
      await home.call('messages.send', { conversationId: chatId, body: `Photo ${nth}`, attachments: [{ fileId }] });
      ids.push(fileId);
    }
    for (const host of ['home', 'laptop'] as const) lab.run(host, ...line.split(' '));
    await joinCompany(laptop, home, 'myId');
    await expect.poll(async () => (await otherPc(home))?.status).toBe('online');
    await expect.poll(() => linesIn(laptop, chatId).catch(() => []), { timeout: 60_000 }).toContain('Photo 0');

    const stored = async () => {
      const { stored: left } = await laptop.call('devices.filesMade', { id: (await otherPc(laptop))?.id ?? '' });
      return left;
    };
    await expect.poll(stored, { timeout: 60_000 }).toBeLessThan(photos);
    await say(home, chatId, 'Meanwhile');
    await expect.poll(() => linesIn(laptop, chatId), soon).toContain('Meanwhile');
    const { status } = await fetch(`${laptop.url}/files/${ids[0]}?token=${laptop.token}`);
    expect(status).toBe(200);
    expect(await stored()).toBeGreaterThan(0);
  },
);
