import { randomBytes } from 'node:crypto';
import { expect, test, vi } from 'vitest';
import { fileObjectUrl } from '../../app/ui/data/files/file-urls.ts';
import { readFileBlob } from '../../app/ui/data/files/read-file.ts';
import { maxUploadBytes, pieceBytes, uploadAttachment, uploadFile } from '../../app/ui/data/files/upload-file.ts';
import { rpc } from '../../app/ui/foundation/link/rpc.ts';
import { RpcError } from '../../app/ui/foundation/link/rpc-error.ts';
import { errorData } from '../../common/error-data.ts';
import { launchRuntime } from '../support/runtime.ts';

/** The page's calls go to a real runtime; gives the methods called since it was last asked. */
async function linkToRuntime(): Promise<() => string[]> {
  const runtime = await launchRuntime();
  const methods: string[] = [];
  vi.spyOn(rpc, 'call').mockImplementation((method, params) => {
    methods.push(method);
    return runtime
      .call<string>(method, params)
      .catch((error) => Promise.reject(new RpcError({ ...errorData(error), ...error }))) as never;
  });
  return () => methods.splice(0);
}

test('a file comes back as it went, whole or in pieces', async () => {
  const called = await linkToRuntime();
  for (const [size, calls] of [
    [pieceBytes, ['files.upload']],
    [pieceBytes + 1, ['files.uploadChunk', 'files.uploadChunk']],
  ] as const) {
    const bytes = randomBytes(size);
    const attachment = await uploadAttachment(new File([bytes], 'noise.bin'));
    expect([attachment.name, attachment.size, called()]).toEqual(['noise.bin', size, calls]);
    const back = await readFileBlob(attachment.fileId, size);
    expect(bytes.equals(new Uint8Array(await back.arrayBuffer()))).toBe(true);
    called();
  }
  await expect(uploadFile(new Blob([new Uint8Array(maxUploadBytes + 1)]))).rejects.toThrow(
    'File is larger than 20 MB.',
  );
});

test('an address is made once, under a limit that allows it, and never opens as a page', async () => {
  const called = await linkToRuntime();
  const { id } = await uploadFile(new Blob(['<script>steal()</script>'], { type: 'text/html' }), 'page.html');
  await expect(fileObjectUrl(id, 5)).rejects.toMatchObject({ name: 'FileTooLarge', limit: 5 });
  called();
  const [url, same] = await Promise.all([fileObjectUrl(id), fileObjectUrl(id)]);
  expect([same, called()]).toEqual([url, ['files.read']]);
  expect((await fetch(url)).headers.get('content-type')).toBe('application/octet-stream');
});
