const [tab, lineFeed, carriageReturn, space, equals] = [0x09, 0x0a, 0x0d, 0x20, 0x3d];
const maxLine = 75;

const escaped = Array.from({ length: 256 }, (_, byte) => `=${byte.toString(16).toUpperCase().padStart(2, '0')}`);
const written = escaped.map((code, byte) => {
  const isPlain = (byte > space && byte < 0x7f && byte !== equals) || byte === space || byte === tab;
  return isPlain ? String.fromCharCode(byte) : code;
});

/** One pass: white space before a line end goes, unless a soft break or an escape protects it. */
export function decodeQuotedPrintable(text: string): Buffer {
  const input = Buffer.from(text.replace(/[^\u0000-\u00ff]+/g, utf8AsLatin1), 'latin1');
  const output = Buffer.allocUnsafe(input.length);
  let size = 0;
  let protectedSize = 0;
  for (let at = 0; at < input.length; at++) {
    const byte = input[at] as number;
    if (byte === equals) {
      const value = hexValue(input[at + 1]) * 16 + hexValue(input[at + 2]);
      const softEnd = Number.isNaN(value) ? softBreakEnd(input, at + 1) : undefined;
      if (softEnd !== undefined) at = softEnd - 1;
      else if (Number.isNaN(value)) output[size++] = byte;
      else {
        output[size++] = value;
        at += 2;
      }
      protectedSize = size;
      continue;
    }
    if (byte === lineFeed || (byte === carriageReturn && input[at + 1] === lineFeed)) size = protectedSize;
    output[size++] = byte;
    if (byte !== space && byte !== tab) protectedSize = size;
  }
  return output.subarray(0, size);
}

export function encodeQuotedPrintable(text: string): string {
  return text
    .split(/\r\n|\r|\n/)
    .map(encodeLine)
    .join('\r\n');
}

function encodeLine(line: string): string {
  const bytes = Buffer.from(line);
  const lines: string[] = [];
  let current = '';
  for (let index = 0; index < bytes.length; index++) {
    const byte = bytes[index] as number;
    const isBareEnd = index === bytes.length - 1 && (byte === space || byte === tab);
    const piece = (isBareEnd ? escaped : written)[byte] as string;
    if (current.length + piece.length > maxLine) {
      lines.push(current);
      current = '';
    }
    current += piece;
  }
  return [...lines, current].join('=\r\n');
}

/** Where the next line begins when nothing but white space stands before the line end. */
function softBreakEnd(input: Buffer, from: number): number | undefined {
  let at = from;
  while (input[at] === space || input[at] === tab) at++;
  if (input[at] === carriageReturn) at++;
  return input[at] === lineFeed ? at + 1 : undefined;
}

function hexValue(byte = 0): number {
  if (byte >= 0x30 && byte <= 0x39) return byte - 0x30;
  const letter = byte | 0x20;
  return letter >= 0x61 && letter <= 0x66 ? letter - 0x57 : Number.NaN;
}

function utf8AsLatin1(text: string): string {
  return Buffer.from(text).toString('latin1');
}
