import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join } from 'node:path';
import { build } from 'esbuild';
import type { Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import type { VoiceGround } from '../../app/ui/voice/voice.test-support.ts';
import { appPageHeaders } from '../../common/content-policy.ts';
import { projectDir } from '../../scripts/folders.ts';
import { speakingProfile } from './microphone.ts';

const types: Record<string, string> = {
  '.js': 'text/javascript',
  '.mjs': 'text/javascript',
  '.wasm': 'application/wasm',
};

declare global {
  var voiceGround: VoiceGround;
}

/**
 * A page in which `voiceGround` has what `app/ui/voice/voice.test-support.ts` lists. It needs no
 * runtime; `files` are served beside it, by their addresses.
 */
export async function openVoicePage(files: Record<string, Uint8Array> = {}): Promise<Page> {
  const { outputFiles } = await build({
    entryPoints: ['voice.test-support.ts', 'sound/pcm-worklet.ts'].map((file) =>
      join(projectDir, 'app/ui/voice', file),
    ),
    define: { pcmWorkletAddress: '"/sound/pcm-worklet.js"' },
    outdir: '/',
    bundle: true,
    format: 'esm',
    write: false,
  });
  const served = new Map([
    [
      '/',
      Buffer.from(
        '<!doctype html><title>Voice</title><link rel=icon href=data:,><script type="module" src="/voice.test-support.js"></script>',
      ),
    ],
    ...outputFiles.map(({ path, contents }) => [path, contents] as const),
    ...Object.entries(files),
  ]);
  const server = createServer(({ url = '' }, response) => {
    const type = types[extname(url)] ?? 'text/html';
    response.writeHead(served.has(url) ? 200 : 404, { ...appPageHeaders, 'Content-Type': type });
    response.end(served.get(url));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const page = await (await speakingProfile()).newPage();
  await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  return page;
}
