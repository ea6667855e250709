import { once } from 'node:events';
import { Readable } from 'node:stream';
import { expect, test } from 'vitest';
import { type SignInPage, watchSignInOutput } from './sign-in-run.ts';

test.each<[string, SignInPage]>([
  ['(see \x1b[94mhttps://eu.claude.ai/a?b=1\x1b[0m).\r', { url: 'https://eu.claude.ai/a?b=1' }],
  ['https://evil.example/ or https://chatgpt.com/a\n', { url: 'https://chatgpt.com/a' }],
  ['https://claude.ai\\@evil.example/\n', { url: 'https://claude.ai/@evil.example/' }],
  ['https://notclaude.ai/ https://claude.ai.evil.example/ https://evil.example/?to=https://claude.ai/\n', {}],
  ['https://claude.ai:8443/ https://sam@claude.ai/ https://claude.ai@evil.example/ http://claude.ai/\n', {}],
  ['https://claude.ai', {}],
  [`${'x'.repeat(9000)} https://claude.ai/\n`, {}],
  [`${'x\n'.repeat(32_768)}https://claude.ai/\n`, {}],
  ['AAAA-1111\nBBBB-2222 your One-Time Code:\n\n \x1b[1mCCCC-33333\x1b[0m\n', { code: 'CCCC-33333' }],
])('output %# is read alike in any chunks', async (output, expected) => {
  for (const chunks of [[output], output.match(/.{1,3}/gs) ?? []]) {
    const stream = Readable.from(chunks, { objectMode: false });
    let page: SignInPage = {};
    watchSignInOutput(stream, true, (found) => (page = found));
    await once(stream, 'end');
    expect(page).toEqual(expected);
  }
});
