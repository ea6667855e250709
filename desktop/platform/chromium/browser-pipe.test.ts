import { chmodSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { BrowserPipe } from './browser-pipe.ts';

/** Tells of one event, and gives each call an answer as long as its `length`. */
const browser = `#!${process.execPath}
const { createReadStream, createWriteStream } = require('node:fs');
const out = createWriteStream('', { fd: 4 });
const say = (message) => out.write(JSON.stringify(message) + '\\0');
let text = '';
createReadStream('', { fd: 3 }).on('data', (data) => {
  text += data;
  for (let end = text.indexOf('\\0'); end >= 0; end = text.indexOf('\\0')) {
    const { id, method, params } = JSON.parse(text.slice(0, end));
    text = text.slice(end + 1);
    if (method === 'Browser.close') process.exit();
    const words = 'x'.repeat(params.length);
    say({ method: 'Runtime.consoleAPICalled', params: { words } });
    say({ id, result: { words } });
  }
});`;

test('a website that writes endless texts to its console is not listened to, and the browser still answers', async () => {
  const program = join(tempFolder(), 'browser');
  writeFileSync(program, browser);
  chmodSync(program, 0o755);
  const pipe = new BrowserPipe(program, [], {}, true);
  const heard: number[] = [];
  pipe.on('Runtime.consoleAPICalled', ({ words }) => void heard.push(String(words).length));
  expect(await pipe.call('Runtime.evaluate', { length: 100 })).toEqual({ words: 'x'.repeat(100) });
  await expect(pipe.call('Runtime.evaluate', { length: 40_000_000 })).rejects.toThrow('The answer is too long.');
  await pipe.call('Runtime.evaluate', { length: 5 });
  expect(heard).toEqual([100, 5]);
  await pipe.close();
});
