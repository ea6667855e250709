import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import { expect, onTestFinished, test } from 'vitest';
import { windowPageHeaders } from '../../common/content-policy.ts';
import { deferred } from '../../common/deferred.ts';
import { shellAddress } from '../../common/desktop/shell-addresses.ts';
import { vadModel } from '../../common/models/helper-speech-models.ts';
import { AppAddresses } from '../../desktop/media/addresses/app-addresses.ts';
import { Workshops } from '../../desktop/platform/chromium/workshops.ts';
import { speechModelDir } from '../../machine/files/speech-model-places.ts';
import { tinyModel } from '../../runtime/memory/vectors/local/tiny-model.test-support.ts';
import { distDir, projectDir } from '../../scripts/folders.ts';
import { emptyEnvironment } from '../support/empty-machine.ts';
import { tempFolder } from '../support/temp-folder.ts';

const script = `
  import { env, InferenceSession, Tensor } from 'onnxruntime-web/wasm';
  const run = async () => {
    Object.assign(env.wasm, { numThreads: 1, wasmPaths: '/turn/' });
    const model = await (await fetch('/turn/silero_vad.onnx')).arrayBuffer();
    const session = await InferenceSession.create(model);
    const ids = new Tensor('int64', BigInt64Array.of(2n), [1, 1]);
    const { x0 } = await session.run({ input_ids: ids, attention_mask: ids });
    return x0.data.indexOf(1);
  };
  run().catch(String).then((body) => fetch('/heard', { method: 'POST', body }));`;

test("the window's page can run a voice model with the files that the app brings", async () => {
  const data = tempFolder();
  const models = speechModelDir(data, vadModel);
  mkdirSync(models, { recursive: true });
  writeFileSync(join(models, 'silero_vad.onnx'), tinyModel());
  const stdin = { contents: script, resolveDir: projectDir };
  const { outputFiles } = await build({ stdin, bundle: true, format: 'esm', write: false });
  const app = new AppAddresses({
    ui: join(distDir, 'ui'),
    data,
    rpc: { ready: async () => {}, call: () => Promise.reject() },
  });
  const workshops = new Workshops({ env: emptyEnvironment(join(data, 'home')), profile: join(data, 'browser') });
  onTestFinished(() => workshops.close());
  const heard = deferred<string>();
  const page = await workshops.open({
    scripts: true,
    async serve(request) {
      if (request.url.endsWith('/heard')) heard.resolve(Buffer.from(request.body ?? '').toString());
      const body = { '/try': '<script type="module" src="/try.js"></script>', '/try.js': outputFiles[0]?.text };
      const own = body[new URL(request.url).pathname as keyof typeof body];
      const type = request.url.endsWith('.js') ? 'text/javascript' : 'text/html';
      return own
        ? { status: 200, headers: { ...windowPageHeaders, 'Content-Type': type }, body: own }
        : app.serve(request);
    },
  });
  await page.load(shellAddress('app', 'app', '/try'));
  expect(await heard.promise).toBe('2');
});
