import type { Services } from '../../services.ts';

// A recording carries a mark from right before its paid request leaves until its transcript is stored, or until the
// failure shows that nothing was billed. The mark outlives a crash, so that the system never pays twice by itself.

const namespace = 'stt.paid';

export function hasPaidMark({ kv }: Services, fileId: string): boolean {
  return kv.has(namespace, fileId);
}

export function setPaidMark({ kv, clock }: Services, fileId: string): void {
  kv.set(namespace, fileId, true, clock.now());
}

export function clearPaidMark({ kv }: Services, fileId: string): void {
  kv.delete(namespace, fileId);
}

export function prunePaidMarks({ kv, files }: Services): void {
  for (const { key } of kv.list(namespace)) if (!files.get(key)) kv.delete(namespace, key);
}
