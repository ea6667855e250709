import { expect, test, vi } from 'vitest';
import { toastList } from '../../controls/notices/toasts.ts';
import { openPhoneMix } from './phone-mix.ts';

const phone = vi.hoisted(() => ({ id: '', says: new Map<string, (message: object) => void>() }));
vi.mock('../../foundation/link/native/native-port.ts', () => ({
  nativePost: ({ id }: { id: string }) => (phone.id = id),
  onNative(kind: string, handler: (message: object) => void) {
    phone.says.set(kind, handler);
    return () => {};
  },
}));

test.each([[['mix.failed']], [['mix.started', 'mix.lost']]])(
  'after %j the person knows what is missing',
  async (kinds) => {
    toastList.value = [];
    const opened = openPhoneMix(
      () => {},
      () => {},
    );
    for (const kind of kinds) phone.says.get(kind)?.({ id: phone.id });
    await opened;
    expect(toastList.value.map(({ body }) => body)).toEqual(['Only the microphone is recorded.']);
  },
);
