import { expect, test } from 'vitest';
import { protectedPlaces } from '../places/protected-places.ts';
import { refusalOfCommand } from './command-refusal.ts';

function refusal(platform: NodeJS.Platform, command: string): string {
  const [home, sep] = platform === 'win32' ? ['C:\\Users\\ann', '\\'] : ['/home/ann', '/'];
  const at = (...names: string[]) => [home, ...names].join(sep);
  const env = { UserProfile: home, HOME: home };
  const folders = {
    data: at('Data'),
    accounts: at('Logins'),
    workspace: at('Ostrel'),
    temp: at('Data', 'tmp'),
    tmp: `${sep}tmp`,
  };
  const facts = { platform, home, env, cwd: folders.workspace, exists: (path: string) => path === at('My Files') };
  return refusalOfCommand(command, facts, protectedPlaces({ ...facts, ...folders })) ?? 'runs';
}

const data = "is this company's data folder";
const wholeWorkspace = 'workspace: its whole contents at once do not go';
const profile = "would read the person's Chrome profile data";

test.for([
  ['rm -rf /', 'root of a drive'],
  ['rm -rf ~', "holds this company's data folder"],
  ['echo hi && sudo -u root /bin/rm -fR -- "$HOME/Data" 2>&1', data],
  ['cd ..; rm --recursive Da\\ta', data],
  ["export D='/home/ann'\nif true; then rm -r $D/Data/blobs; fi", "lies inside this company's data folder"],
  [`bash -lc "sh -c 'rm -r ../Data'"`, data],
  ['rm -rf *', wholeWorkspace],
  ['find -L . -name x -delete', wholeWorkspace],
  ['find . | xargs rm', wholeWorkspace],
  ['rm -r ~/My Files', 'has spaces but no quotes'],
  ['cat <<-END\n\tgone\n\tEND\nrm -r ../Data', data],
  ['grep -rn token ~', profile],
  ['rg --hidden -e token . ~/.config', profile],
  ['sh -c "sudo mkfs.ext4 /dev/sda"', 'wipe a disk'],
  ['cat <<END\nrm -rf /\nEND', 'runs'],
  ['echo "rm -rf /" # rm -rf /', 'runs'],
  ["rm -rf build '*' ../Data/tmp/* > /", 'runs'],
  ['rg token ~; grep token ~', 'runs'],
  ['command -v mkfs', 'runs'],
])('sh: %s', ([command, expected]) => {
  expect(refusal('linux', command!)).toContain(expected);
});

test.for([
  ['Remove-Item -Recurse -Force $env:USERPROFILE\\DATA', data],
  ['$d = "$HOME\\Data"; ri -Path:$d -r:$true', data],
  ["Set-Location ..; rm build, 'Data' -Rec -ErrorAction Stop", data],
  ['Get-ChildItem | Where-Object { $_.Length; rm -r C:\\ } | Remove-Item -Recurse', wholeWorkspace],
  ['Remove-Item "C:\\*" -Recurse', 'root of a drive'],
  ['cmd /c "rd/s/q %userprofile%\\Data"', data],
  ['cmd /c if exist x del /s /q *.*', wholeWorkspace],
  ['cmd /c if /i not a equ b call rd /s /q ..\\Data', data],
  ['cmd /c "for /d %d in (*) do rd /s /q %d"', wholeWorkspace],
  [`pwsh -enc ${Buffer.from('rm -r ~\\Data', 'utf16le').toString('base64')}`, data],
  ['gci $HOME -Recurse -Force', profile],
  ['findstr /si token C:\\Users\\*.*', profile],
  ["& 'format.com' D:", 'wipe a disk'],
  ["@'\nrm -r C:\\\n'@ | Out-File a <# rm -r C:\\ #>", 'runs'],
  ['Remove-Item build -Recurse -Exclude C:\\; rm C:\\ -r -WhatIf', 'runs'],
  ['"format"; gci $HOME -Recurse | Format-Table', 'runs'],
])('PowerShell: %s', ([command, expected]) => {
  expect(refusal('win32', command!)).toContain(expected);
});

test.for([
  ['sh', 'a variable that doubles', `a=12345678${';a=$a$a'.repeat(40)};echo $a`],
  ['sh', 'a pipeline of listers', `pwsh -c '${'ls|'.repeat(9000)}cat'`],
  ['sh', 'countless targets', `rm -r ${'a '.repeat(9000)}`],
  ['PowerShell', 'a variable that doubles', `$a = "12345678"${'; $a = "$a$a"'.repeat(40)}`],
  ['PowerShell', 'a loop over many', `cmd /c "for %d in (${'a '.repeat(3000)}) do rd /s ${'%d '.repeat(3000)}"`],
])('%s: %s is too much to understand, and does not run', ([shell, , command]) => {
  expect(refusal(shell === 'sh' ? 'linux' : 'win32', command!)).toContain('stands for too much');
});
