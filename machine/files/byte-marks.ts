/** Whether these bytes, written as Latin-1 text, stand at the offset. */
export function hasMark(bytes: Buffer, mark: string, offset = 0): boolean {
  return bytes.toString('latin1', offset, offset + mark.length) === mark;
}

/** The bytes from each place of the mark to the end, the last place first. */
export function* fromEachMarkBackwards(bytes: Buffer, mark: string): Generator<Buffer> {
  for (let at = bytes.length; at > 0; ) {
    at = bytes.lastIndexOf(mark, at - 1, 'latin1');
    if (at >= 0) yield bytes.subarray(at);
  }
}
