import { expect, test } from 'vitest';
import { pcm16Bytes } from '../../common/sound/pcm.ts';
import { hourMs } from '../../common/time/durations.ts';
import { bubbleAddress } from '../../desktop/bubble/bubble-requests.ts';
import { BubbleWork } from '../../desktop/bubble/model/bubble-work.ts';
import { servedBubble } from '../../desktop/bubble/served-bubble.test-support.ts';
import { tone } from '../../runtime/media/audio/audio.test-support.ts';
import { hearingCompany, transcriptions } from '../../runtime/media/hearing/hearing.test-support.ts';
import { callers, callMethod } from '../support/call-method.ts';

const seconds = 3600;

test('an hour that is said to the bubble becomes one task with all its words, also when hearing breaks off', async () => {
  const { services, service } = await hearingCompany();
  const provider = await service();
  const says = (part: number) => ({ json: { text: `Part ${part}\n${'and so on '.repeat(450)}` } });
  const parts = Array.from({ length: 13 }, (_, part) => says(part + 1));
  provider.answer(transcriptions, ...parts.slice(0, 6), { status: 429 }, ...parts.slice(6));

  const retries: (() => void)[] = [];
  const { bar, requests } = servedBubble({
    work: new BubbleWork({
      call: (method, params) => callMethod(services, method, params, callers.desktop) as never,
      on: () => () => {},
      subscribe: async () => () => {},
    }),
    shot: () => Promise.reject(new Error('no screen')),
    timers: { set: (retry) => retries.push(retry), clear() {} },
  });
  const post = (path: string, body: Uint8Array) =>
    requests.serve({ method: 'POST', url: new URL(path, bubbleAddress).href, headers: {}, body });
  const act = async (action: unknown) => {
    const { body } = await post('/act', Buffer.from(JSON.stringify(action)));
    return JSON.parse(String(body));
  };

  const second = pcm16Bytes(tone(1, { hz: 300 }));
  for (let at = 0; at < seconds; at++) {
    const piece = Buffer.from(second);
    // No two moments of a voice are alike.
    piece.writeInt16LE(at, 0);
    expect((await post(`/take/7?at=${at * second.length}`, piece)).status).toBe(200);
  }
  expect((await act({ act: 'hear', take: 7 })).note).toContain('Recording kept');
  // The account rests for a while.
  services.clock.advance(hourMs);
  retries.at(-1)?.();
  await expect.poll(() => bar.view().text).toContain('Part 13');
  const { text } = bar.view();
  expect(text.match(/Part \d+/g)).toEqual(parts.map((_, part) => `Part ${part + 1}`));

  expect(await act({ act: 'send', text })).toMatchObject({ done: true, text: '' });
  const [task, ...others] = await callMethod(services, 'tasks.list', {});
  expect(others).toEqual([]);
  const { dataBase64 } = await callMethod(services, 'files.read', { id: task?.files?.[0]?.fileId });
  expect(Buffer.from(dataBase64, 'base64').toString()).toBe(text);
});
