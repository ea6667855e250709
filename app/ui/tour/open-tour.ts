import { signal } from '@preact/signals';

export const tourOpen = signal(false);
export const tourAutoplay = signal(false);

export function openTour({ autoplay = false } = {}): void {
  tourAutoplay.value = autoplay;
  tourOpen.value = true;
}

export function closeTour(): void {
  tourOpen.value = false;
  tourAutoplay.value = false;
}
