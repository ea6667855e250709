import { signal } from '@preact/signals';

interface InstallOffer extends Event {
  prompt(): Promise<unknown>;
  userChoice: Promise<{ outcome: string }>;
}

declare global {
  interface WindowEventMap {
    beforeinstallprompt: InstallOffer;
  }
}

export const installOffered = signal(false);

let offer: InstallOffer | undefined;

/** Holds the browser's own prompt back until the person asks for it. */
export function watchInstallPrompt(): void {
  addEventListener('beforeinstallprompt', (event) => {
    event.preventDefault();
    keep(event);
  });
  addEventListener('appinstalled', () => keep(undefined));
}

/** True when the person installed the app. */
export async function promptInstall(): Promise<boolean> {
  const shown = offer;
  if (!shown) return false;
  try {
    await shown.prompt();
    return (await shown.userChoice).outcome === 'accepted';
  } finally {
    keep(undefined);
  }
}

export function isStandalone(): boolean {
  return matchMedia('(display-mode: standalone)').matches || Reflect.get(navigator, 'standalone') === true;
}

function keep(made: InstallOffer | undefined): void {
  offer = made;
  installOffered.value = made !== undefined;
}
