// What the person may have to act on at the PC.
import { CopyBox } from '../../controls/copy-box.tsx';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { systemInfo } from '../../data/load/store-state.ts';
import { desktopApi } from '../../foundation/hosts.ts';

export function SandboxNote() {
  const off = systemInfo.value?.sandboxOff;
  if (!off) return null;
  const danger = "Websites in Tamsel's browser are not walled off from this PC.";
  if (!off.fix)
    return <SettingsRow label="Browser sandbox is off" hint={`${danger} Tamsel was started with --no-sandbox.`} />;
  return (
    <SettingsRow
      label="Browser sandbox is off"
      hint={`${danger} Run this once in a terminal, then quit Tamsel from its tray icon and open it again:`}
      stack
    >
      <CopyBox text={off.fix} label="Copy command" />
    </SettingsRow>
  );
}

export function BubbleNote() {
  const bubble = useLoad(async () => desktopApi?.bubbleState?.(), []).data;
  return bubble?.wayland ? <SettingsRow label="Floating bubble isn't available on Wayland yet" /> : null;
}

export function ShellNote() {
  const { platform, posixShell } = systemInfo.value ?? {};
  if (platform !== 'win32' || posixShell?.kind !== 'none' || posixShell.gitBash === 'missing') return null;
  const gitBash = posixShell.gitBash === 'blocked' ? 'Smart App Control blocks Git Bash' : 'Git Bash does not start';
  return (
    <SettingsRow
      label="No bash on this PC"
      hint={`${gitBash} and WSL has no Linux distribution – agents run their commands in PowerShell`}
    />
  );
}
