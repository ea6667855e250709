import { hostOf } from '../../../../common/web-address.ts';
import { bytesOfBase64 } from '../../data/files/base64.ts';

export function blobOfDataUrl(dataUrl: string): Blob {
  const [, type = '', data = ''] = /^data:([^;,]+);base64,(.*)$/s.exec(dataUrl) ?? [];
  return new Blob([bytesOfBase64(data)], { type });
}

/** A picture of a website is named after it. */
export function siteName(address: string): string {
  return hostOf(address).replace(':', '-') || 'page';
}
