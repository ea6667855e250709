import { signal } from '@preact/signals';

export const settingsQuery = signal('');
