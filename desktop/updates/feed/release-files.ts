const windowsFile = 'tamsel-windows-x64.exe';
const macFile = 'tamsel-mac-universal.dmg';

export interface Machine {
  platform: NodeJS.Platform;
  arch: string;
  /** The app was installed from a .deb package. */
  deb: boolean;
}

/** The file of a release that installs the app on such a machine. */
export function releaseFile({ platform, arch, deb }: Machine): string | undefined {
  if (platform === 'darwin' && (arch === 'x64' || arch === 'arm64')) return macFile;
  if (arch !== 'x64') return undefined;
  if (platform === 'win32') return windowsFile;
  if (platform !== 'linux') return undefined;
  return deb ? 'tamsel-linux-x64.deb' : 'tamsel-linux-x64.AppImage';
}

export const latestFile = (feed: string, file: string): string => `${feed}/latest/download/${file}`;
