import { listen } from '../controls/listen.ts';

/** The browser would open a file that is dropped where nothing takes it, in the app's place. */
export function refuseStrayFiles(): void {
  for (const type of ['dragover', 'drop'] as const) {
    listen(window, type, (event) => {
      if (event.defaultPrevented || !event.dataTransfer?.types.includes('Files')) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = 'none';
    });
  }
}
