import { expect, test, vi } from 'vitest';
import { closeByPerson } from './close-window.ts';

test.each([true, false])(
  'without a tray, closing promises to start for what is due only where that happens: %s',
  async (wakes) => {
    const window = { close: vi.fn(), knowsClosingQuits: false, noteClosingQuits: vi.fn() };
    const dialogs = { ask: vi.fn(async (_question: { detail?: string }) => 1) };
    const quit = vi.fn();
    const tray = { isSeen: async () => false };
    await closeByPerson({ window, tray, dialogs: dialogs as never, title: () => 'Tamsel', wakes, quit });
    expect(dialogs.ask.mock.lastCall?.[0].detail?.includes('something is due')).toBe(wakes);
    expect(quit).not.toHaveBeenCalled();
  },
);
