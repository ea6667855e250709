import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { escapeHtml as escapeXml } from '../../../common/text/escape.ts';
import { type LauncherContext, toolMs } from './launcher-context.ts';
import { writeChanged } from './write-changed.ts';

/** On macOS, which starts the agent at sign-in, and again when it failed. */
export async function applyLaunchAgent(on: boolean, context: LauncherContext): Promise<void> {
  const { home, uid, company, run, log } = context;
  const label = ['com.falwicklab.ostrel.launcher', company].filter(Boolean).join('.');
  const file = join(home, 'Library', 'LaunchAgents', `${label}.plist`);
  const domain = `gui/${uid}`;
  const unload = () => run('launchctl', ['bootout', `${domain}/${label}`], toolMs);
  if (!on) {
    if (!existsSync(file)) return;
    await unload();
    rmSync(file);
    return;
  }
  if (!writeChanged(file, agentLines(label, context))) return;
  await unload();
  const { code, stderr } = await run('launchctl', ['bootstrap', domain, file], toolMs);
  if (code !== 0) log(`launch agent not loaded: ${stderr.trim()}`);
}

function agentLines(label: string, { executable, args }: LauncherContext): string[] {
  return [
    '<?xml version="1.0" encoding="UTF-8"?>',
    '<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">',
    '<plist version="1.0">',
    '<dict>',
    '  <key>Label</key>',
    `  <string>${escapeXml(label)}</string>`,
    '  <key>ProgramArguments</key>',
    '  <array>',
    ...[executable, ...args].map((word) => `    <string>${escapeXml(word)}</string>`),
    '  </array>',
    '  <key>KeepAlive</key>',
    '  <dict>',
    '    <key>SuccessfulExit</key>',
    '    <false/>',
    '  </dict>',
    '  <key>ThrottleInterval</key>',
    '  <integer>30</integer>',
    '  <key>LimitLoadToSessionType</key>',
    '  <string>Aqua</string>',
    '  <key>ProcessType</key>',
    '  <string>Interactive</string>',
    '</dict>',
    '</plist>',
    '',
  ];
}
