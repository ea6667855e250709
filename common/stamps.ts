/**
 * "<user>.<device>.<counter>": the id of a record and the version of a sync unit. Each PC counts per user
 * under its own device number, so two PCs never make the same stamp.
 */
interface Stamp {
  user: number;
  device: number;
  counter: number;
}

const stampPattern = /^(0|[1-9]\d{0,8})\.(0|[1-9]\d{0,8})\.([1-9]\d{0,14})$/;

export function parseStamp(value: unknown): Stamp | undefined {
  const parts = typeof value === 'string' ? stampPattern.exec(value) : null;
  return parts ? { user: Number(parts[1]), device: Number(parts[2]), counter: Number(parts[3]) } : undefined;
}

export function isStamp(value: unknown): boolean {
  return typeof value === 'string' && stampPattern.test(value);
}

export function formatStamp({ user, device, counter }: Stamp): string {
  const text = `${user}.${device}.${counter}`;
  const valid = [user, device, counter].every(Number.isSafeInteger) && user >= 0 && device >= 0 && counter >= 1;
  if (!valid) throw new Error(`not a stamp: ${text}`);
  return text;
}

/** "<user>.<device>". */
export function stampSource(text: string): string | undefined {
  return isStamp(text) ? text.slice(0, text.lastIndexOf('.')) : undefined;
}
