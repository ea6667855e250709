import { asObject, asText } from '../../../common/json.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { Devtools } from '../../platform/web-tabs.ts';

const maxBytes = 128 * 1024;
const limitMs = 5_000;
const maxTried = 3;

/**
 * The page's icon as a data address. The page's own browser loads it, from where the page may: this process stands
 * nearer to the PC than a website does.
 */
export async function readIcon(devtools: Devtools, addresses: readonly string[]): Promise<string | undefined> {
  for (const address of addresses.slice(0, maxTried)) {
    if (/^data:image\//i.test(address)) {
      if (address.length <= 2 * maxBytes) return address;
      continue;
    }
    if (!/^https?:\/\//i.test(address)) continue;
    let icon: string | undefined;
    const loaded = loadIcon(devtools, address).then((data) => (icon = data));
    await waitAtMost(limitMs, loaded).catch(() => false);
    if (icon) return icon;
  }
  return undefined;
}

async function loadIcon(devtools: Devtools, url: string): Promise<string | undefined> {
  const { frameTree } = await devtools.call('Page.getFrameTree');
  const frameId = asText(asObject(asObject(frameTree).frame).id);
  const options = { disableCache: false, includeCredentials: false };
  const { resource } = await devtools.call('Network.loadNetworkResource', { frameId, url, options });
  const { success, httpStatusCode, stream, headers } = asObject(resource);
  const handle = asText(stream);
  if (!handle) return undefined;
  try {
    const type = typeOf(asObject(headers));
    if (success !== true || Number(httpStatusCode) >= 300 || !type.startsWith('image/')) return undefined;
    const bytes = await readStream(devtools, handle);
    return bytes && `data:${type};base64,${bytes.toString('base64')}`;
  } finally {
    void devtools.call('IO.close', { handle }).catch(() => {});
  }
}

async function readStream(devtools: Devtools, handle: string): Promise<Buffer | undefined> {
  const pieces: Buffer[] = [];
  for (let size = 0; size <= maxBytes; ) {
    const { data, base64Encoded, eof } = await devtools.call('IO.read', { handle, size: maxBytes + 1 });
    const piece = Buffer.from(asText(data), base64Encoded === true ? 'base64' : 'utf8');
    pieces.push(piece);
    size += piece.length;
    if (eof === true || piece.length === 0) return size > 0 && size <= maxBytes ? Buffer.concat(pieces) : undefined;
  }
  return undefined;
}

function typeOf(headers: Record<string, unknown>): string {
  const header = Object.entries(headers).find(([name]) => name.toLowerCase() === 'content-type')?.[1];
  const [type = ''] = asText(header).toLowerCase().split(/[;\n]/);
  return /^image\/[\w.+-]+$/.test(type.trim()) ? type.trim() : '';
}
