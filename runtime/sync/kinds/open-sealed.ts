import type { HostAdapter } from '../../../common/desktop/host-adapter.ts';

/** Nothing for a text that this PC cannot open. Fails while the keyring opens nothing at all: then it has to be asked again. */
export async function openSealed(
  host: Pick<HostAdapter, 'encrypt' | 'decrypt'>,
  sealed: Uint8Array,
): Promise<string | undefined> {
  try {
    return await host.decrypt(sealed);
  } catch {
    await host.decrypt(await host.encrypt('open'));
    return undefined;
  }
}
