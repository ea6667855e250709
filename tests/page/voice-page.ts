import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { build } from 'esbuild';
import type { Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import type { VoiceGround } from '../../app/ui/voice/voice.test-support.ts';
import { appPageHeaders } from '../../common/content-policy.ts';
import { projectDir } from '../../scripts/folders.ts';
import { speakingProfile } from './microphone.ts';

declare global {
  var voiceGround: VoiceGround;
}

/** A page in which `voiceGround` has what `app/ui/voice/voice.test-support.ts` lists. It needs no runtime. */
export async function openVoicePage(): Promise<Page> {
  const { outputFiles } = await build({
    entryPoints: ['voice.test-support.ts', 'sound/pcm-worklet.ts'].map((file) =>
      join(projectDir, 'app/ui/voice', file),
    ),
    define: { pcmWorkletAddress: '"/sound/pcm-worklet.js"' },
    outdir: '/',
    bundle: true,
    write: false,
  });
  const scripts = new Map(outputFiles.map(({ path, text }) => [path, text]));
  const server = createServer(({ url = '' }, response) => {
    const script = scripts.get(url);
    response.writeHead(200, { ...appPageHeaders, 'Content-Type': script ? 'text/javascript' : 'text/html' });
    response.end(script ?? '<!doctype html><title>Voice</title><script src="/voice.test-support.js"></script>');
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const page = await (await speakingProfile()).newPage();
  await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  return page;
}
