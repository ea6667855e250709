const decoders = new Map<string, TextDecoder>();

/** Labels that mails have and the web has not. */
const otherNames = new Map([
  ['us-ascii', 'windows-1252'],
  ['ascii', 'windows-1252'],
  ['cp932', 'shift_jis'],
  ['cp50220', 'iso-2022-jp'],
  ['cp936', 'gbk'],
  ['cp949', 'euc-kr'],
]);

/** What windows-1252 has in the place of Latin-1's control characters. */
const windowsChars = '€\u0081‚ƒ„…†‡ˆ‰Š‹Œ\u008dŽ\u008f\u0090‘’“”•–—˜™š›œ\u009džŸ';

/** By the labels of the web. Bytes of an unknown charset are taken for Latin-1. */
export function decodeCharset(bytes: Uint8Array, label = ''): string {
  const name = label.slice(0, 60).trim().replace(/^"|"$/g, '').toLowerCase() || 'utf-8';
  const decoder = decoderFor(otherNames.get(name) ?? name);
  if (decoder?.encoding === 'iso-2022-jp') return decoder.decode(withoutIdleEscapes(bytes));
  if (decoder && decoder.encoding !== 'windows-1252') return decoder.decode(bytes);
  const latin1 = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('latin1');
  // Node 20's own decoder gives Latin-1 here.
  return decoder
    ? latin1.replace(/[\u0080-\u009f]/g, (char) => windowsChars[char.charCodeAt(0) - 0x80] as string)
    : latin1;
}

/** One escape right after another changes nothing, and the decoder takes it for an error. Joined pieces have them. */
function withoutIdleEscapes(bytes: Uint8Array): Uint8Array {
  const text = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('latin1');
  return Buffer.from(text.replace(/\u001b[$(][@-Z](?=\u001b)/g, ''), 'latin1');
}

/** Made once: a message can name a charset for every few bytes. */
function decoderFor(name: string): TextDecoder | undefined {
  const known = decoders.get(name);
  if (known) return known;
  try {
    const decoder = new TextDecoder(name);
    decoders.set(name, decoder);
    return decoder;
  } catch {
    return undefined;
  }
}
