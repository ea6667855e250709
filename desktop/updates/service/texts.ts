const check = 'Could not check for updates. Retrying automatically.';
const download = 'Download failed. Click to try again.';
const restart = 'Could not restart to update. Click to try again.';
const open = 'Could not open the download page. Click to try again.';

export const updateTexts = { check, download, restart, open };

export const passwordText = (version = 'the update') =>
  `Type your password in the system window to install ${version}.`;
