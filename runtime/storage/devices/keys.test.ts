import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';

test('keys are made and written out while memory is cleared up all the time', async () => {
  const typescript = new URL('../../../tests/support/plain-typescript.mjs', import.meta.url).href;
  const program = `
    import { exportPrivateKey, newKeyPair, rawPrivateKey, rawPublicKey } from '${new URL('keys.ts', import.meta.url)}';
    for (let n = 0; n < 5000; n++) {
      const { publicKey, privateKey } = newKeyPair();
      rawPublicKey(publicKey), rawPrivateKey(privateKey), exportPrivateKey(privateKey);
    }
    console.log('done');`;
  const flags = ['--max-semi-space-size=1', '--import', typescript, '--input-type=module', '-e', program];
  const { stdout } = await promisify(execFile)(process.execPath, flags, { timeout: 25_000, killSignal: 'SIGKILL' });
  expect(stdout).toBe('done\n');
});
