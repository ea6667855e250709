import { join } from 'node:path';

/** Beside the first company's folder; it holds those of the others. */
export const furtherCompanies = 'Tamsel Companies';

export interface Machine {
  platform: NodeJS.Platform;
  env: Readonly<Record<string, string | undefined>>;
  home: string;
}

/** Where the installed app keeps its first company: beside the folder of the product's former name. */
export function usualFolder({ platform, env, home }: Machine): string {
  const configs = {
    darwin: join(home, 'Library', 'Application Support'),
    win32: env.APPDATA || join(home, 'AppData', 'Roaming'),
  }[platform as string];
  return join(configs ?? (env.XDG_CONFIG_HOME || join(home, '.config')), 'Tamsel');
}
