import { expect, test, vi } from 'vitest';
import { readModelJson } from './read-body.ts';
import { sseEvents } from './sse-events.ts';

async function eventsOf(response: Response, limit?: number) {
  const events = [];
  for await (const event of sseEvents(response, limit)) events.push(event);
  return events;
}

test('a stream gives the same events wherever its chunks are cut', async () => {
  const bytes = Buffer.from(
    ': hi\r\n\r\nevent: a\r\ndata: ["ü👋",\r\ndata:1]\r\n\r\nid: 4\rdata: [DONE]\r\rdata: "unfinished"\n',
  );
  for (let size = 1; size <= bytes.length; size++) {
    const body = new ReadableStream({
      start(controller) {
        for (let from = 0; from < bytes.length; from += size) controller.enqueue(bytes.subarray(from, from + size));
        controller.close();
      },
    });
    expect(await eventsOf(new Response(body))).toEqual([{ event: 'a', data: ['ü👋', 1] }, { data: '[DONE]' }]);
  }
});

test.each([
  ['events without end', `data: "${'x'.repeat(60_000)}"\n\n`, eventsOf],
  ['one event of lines without end', 'data: 1\n'.repeat(100), eventsOf],
  ['one line without end', 'x'.repeat(100), eventsOf],
  ['JSON without end', ' '.repeat(1000), readModelJson],
])('%s is cut, and its stream released', async (_, chunk, read) => {
  const cancel = vi.fn();
  const body = new ReadableStream({ pull: (controller) => controller.enqueue(Buffer.from(chunk)), cancel });
  await expect(read(new Response(body))).rejects.toThrow('The model response is too large.');
  expect(cancel).toHaveBeenCalledOnce();
});
