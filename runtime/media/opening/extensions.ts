import { extensionOfType } from '../../../common/media/mime-type.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import { pathParts } from '../../../machine/files/path-keys.ts';
import { safeFileName } from '../../../machine/files/safe-file-name.ts';

const runnable = new Set(
  `exe com bat cmd ps1 psm1 psd1 ps1xml psc1 vb vbs vbe js jse ws wsf wsc wsh msi msp mst msc scr hta chm cpl lnk pif reg
  jar jnlp sh bash zsh command tool terminal app appref-ms url website scf shb shs inf ins isp gadget application xbap
  dll ocx sys drv xll py pyw pyz pyc pl rb appx appxbundle msix msixbundle appinstaller diagcab settingcontent-ms
  library-ms search-ms searchconnector-ms iso img vhd vhdx desktop appimage run pkg mpkg dmg workflow action scpt
  applescript`.split(/\s+/),
);

/** As Windows reads it, which ignores dots and blanks at the end. */
export function extensionOf(path: string): string | undefined {
  return /\.([\w-]{1,32})[. ]*$/.exec(path)?.[1]?.toLowerCase();
}

/** The extension by which opening the file would run it. What follows a colon names a stream of the same file. */
export function runnableExtension(path: string): string | undefined {
  const name = pathParts(path).at(-1) ?? '';
  return [name, name.replace(/:.*/s, '')].map(extensionOf).find((extension) => runnable.has(extension ?? ''));
}

/** The name under which the operating system gets a stored file. */
export function openNameOf({ name, mime }: StoredFile): string {
  const safe = safeFileName(name);
  const extension = extensionOf(safe) ? undefined : extensionOfType(mime);
  return extension ? safeFileName(`${safe}.${extension}`) : safe;
}
