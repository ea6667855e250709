import { computed, signal } from '@preact/signals';
import type { Result } from '../../../../common/methods/methods.ts';
import type { PageEvents } from '../../foundation/link/page-events.ts';

/** A load or the offline snapshot has filled the store. */
export const storeLoaded = signal(false);
export const loadError = signal<string | null>(null);
/** The time of the snapshot on screen; null when the data is live. */
export const offlineSince = signal<number | null>(null);
export const liveDataShown = computed(() => storeLoaded.value && offlineSince.value === null);

export const systemInfo = signal<Result<'system.info'> | null>(null);
export const updateState = signal<PageEvents['update.state'] | null>(null);
