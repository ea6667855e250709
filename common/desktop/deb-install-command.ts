/** Installs the package that the person's browser downloaded last. Their folder for that has a name in their language. */
export const debInstallCommand =
  'sudo apt install "$(ls -t "$(xdg-user-dir DOWNLOAD || echo ~/Downloads)"/tamsel-linux-x64*.deb | head -n1)"';
