import type { WindowRecord } from '../../common/desktop/hands.ts';
import { appKey } from '../../common/security/security-settings.ts';

/** What is written in them stays on this PC until somebody sends it by a button that says so. */
const writing = new RegExp(
  `^(?:${[
    'soffice|libreoffice|oosplash|winword|excel|powerpnt|wordpad|textedit|pages|numbers|keynote|abiword|gnumeric',
    'notepad|notepad\\+\\+|gedit|gnome-text-editor|kate|kwrite|mousepad|xed|pluma|featherpad|leafpad',
    'nautilus|nemo|thunar|pcmanfm|dolphin|explorer|finder|gnome-calculator|galculator|kcalc|calc',
    'gimp|inkscape|krita|blender|mspaint|evince|okular|xreader|atril',
  ].join('|')})(?:\\.bin|-bin|-[\\d.]+)?$`,
);

const browsers = /^(?:google-)?chrome|^chromium|^firefox|^msedge|^microsoft-edge|^brave|^opera|^vivaldi|^safari/;

const mail =
  /^(?:thunderbird|betterbird|evolution|geary|kmail|claws-mail|sylpheed|outlook|olk|hxoutlook|mail)(?:-bin)?$/;

const terminals =
  /term(?:inal|inator|inology)?(?:[-_.]server|[-_.]emulator)?-?$|^(?:konsole|kitty|foot|wezterm|alacritty|tilix|ghostty|cmd|powershell|pwsh|conhost|windowsterminal|iterm2|kgx|ptyxis|u?rxvt|guake|yakuake|st$)/;

const offices = /^(?:soffice|libreoffice|winword|excel|powerpnt|msaccess)(?:\.bin)?$/;
/** Where they write and run macros, or let others run. A document's window ends in " - LibreOffice Writer" and the like. */
const macroWindows =
  /^(?!.* [-–—] ).*(?:ma[ck]r[oóa]|макрос|μακρο|マクロ|宏|매크로|extension|expert configuration)|[-–—] \S+ basic$|^microsoft visual basic/i;

/** They start what is named or opened in them, or have a terminal of their own. */
const launchers = new RegExp(
  `^(?:${[
    'explorer|searchhost|searchapp|startmenuexperiencehost|taskmgr|mmc|finder|spotlight',
    'gnome-shell|gnome-panel|plasmashell|krunner|cinnamon|mate-panel|xfce4-panel|xfce4-appfinder|xfdesktop|xfrun4',
    'rofi|wofi|dmenu|ulauncher|albert|nautilus|nemo|caja|thunar|pcmanfm(?:-qt)?|dolphin',
    'code(?:-insiders|-oss)?|(?:vs)?codium|devenv|idea|pycharm|webstorm|phpstorm|clion|goland|rider|studio|geany|kate|emacs|g?vim',
  ].join('|')})(?:64)?(?:\\.bin|-bin|-[\\d.]+)?$`,
);

export function startsPrograms(app: string): boolean {
  return launchers.test(appKey(app));
}

/** What is entered there runs: in a terminal, or where an office program has its macros. */
export function runsCommands({ process, title }: Pick<WindowRecord, 'process' | 'title'>): boolean {
  const app = appKey(process);
  return terminals.test(app) || (offices.test(app) && macroWindows.test(title));
}

export function isOffice(app: string): boolean {
  return offices.test(appKey(app));
}

export function keepsToItself(app: string): boolean {
  return writing.test(appKey(app));
}

export function isBrowser(app: string): boolean {
  return browsers.test(appKey(app));
}

/** What stands in them are others' pages and letters, around which they have buttons of their own. */
export function showsOthers(app: string): boolean {
  return isBrowser(app) || isMail(app);
}

/** Letters are written in it, which no Enter sends. */
export function isMail(app: string): boolean {
  return mail.test(appKey(app));
}

/** Save, open, new, close, quit, print: in a program they send nothing. A web page may make anything of them. */
export function isFileShortcut(keys: string): boolean {
  return /^(?:(?:control|meta)\+(?:shift\+)?[sonwqptl]|alt\+f4)$/i.test(keys);
}
