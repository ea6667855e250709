import { debInstallCommand } from '../../../common/desktop/deb-install-command.ts';
import { InstallRefusal } from '../updater.ts';

const byHand = `Download the update, then run in a terminal: ${debInstallCommand}`;

export const mismatchRefusal = () =>
  new InstallRefusal(
    'Not installed: the downloaded file does not match this release. Click to download it again.',
    'redownload',
  );

/** What the exit code of the install means for the person. */
export function debRefusal(code: number | null): InstallRefusal {
  switch (code) {
    case 126:
      return new InstallRefusal('Not installed: the password window was closed. Click to try again.', 'retry', true);
    case 127:
      return new InstallRefusal(
        `Not installed: no password window could open here, or the password was not accepted. ${byHand}`,
        'manual',
      );
    case 12:
      return mismatchRefusal();
    case 14:
      return new InstallRefusal(
        'Not installed: another program is installing software right now. Try again in a few minutes.',
        'retry',
      );
    default:
      return new InstallRefusal(`Not installed: the system could not install the package. ${byHand}`, 'manual');
  }
}
