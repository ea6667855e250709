/** Installs the package that the person's browser downloaded last. */
export const debInstallCommand = 'sudo apt install "$(ls -t ~/Downloads/tamsel-linux-x64*.deb | head -n1)"';
