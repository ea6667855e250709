import { win32 } from 'node:path';
import { escapeHtml as escapeXml } from '../../../common/text/escape.ts';
import { windowsArgs } from '../windows-args.ts';
import type { LauncherContext } from './launcher-context.ts';

type TaskFacts = Pick<LauncherContext, 'executable' | 'args' | 'name' | 'user'>;

const signInDelay = 'PT30S';
const crashDelay = 'PT30S';

/** What the Task Scheduler of Windows starts this company by: after sign-in, after a crash, and at a due time. */
export function taskDefinition({ executable, args, name, user }: TaskFacts, due: number | null): string {
  const timeTrigger =
    due === null
      ? []
      : ['    <TimeTrigger>', ...enabled(`<StartBoundary>${boundary(due)}</StartBoundary>`), '    </TimeTrigger>'];
  return [
    '<?xml version="1.0" encoding="UTF-16"?>',
    '<Task version="1.2" xmlns="http://schemas.microsoft.com/windows/2004/02/mit/task">',
    '  <RegistrationInfo>',
    `    <Description>${escapeXml(name)}: keeps agents running – starts it at sign-in, after an unexpected close and for scheduled work.</Description>`,
    '  </RegistrationInfo>',
    '  <Triggers>',
    '    <LogonTrigger>',
    ...enabled(`<UserId>${escapeXml(user)}</UserId>`, `<Delay>${signInDelay}</Delay>`),
    '    </LogonTrigger>',
    '    <EventTrigger>',
    ...enabled(`<Subscription>${escapeXml(crashQuery(executable))}</Subscription>`, `<Delay>${crashDelay}</Delay>`),
    '    </EventTrigger>',
    ...timeTrigger,
    '  </Triggers>',
    '  <Principals>',
    '    <Principal id="Author">',
    `      <UserId>${escapeXml(user)}</UserId>`,
    '      <LogonType>InteractiveToken</LogonType>',
    '      <RunLevel>LeastPrivilege</RunLevel>',
    '    </Principal>',
    '  </Principals>',
    '  <Settings>',
    ...settings.map((line) => `    ${line}`),
    '  </Settings>',
    '  <Actions Context="Author">',
    '    <Exec>',
    `      <Command>${escapeXml(executable)}</Command>`,
    `      <Arguments>${args.map(quoted).map(escapeXml).join(' ')}</Arguments>`,
    `      <WorkingDirectory>${escapeXml(win32.dirname(executable))}</WorkingDirectory>`,
    '    </Exec>',
    '  </Actions>',
    '</Task>',
    '',
  ].join('\r\n');
}

const settings = [
  '<MultipleInstancesPolicy>IgnoreNew</MultipleInstancesPolicy>',
  '<DisallowStartIfOnBatteries>false</DisallowStartIfOnBatteries>',
  '<StopIfGoingOnBatteries>false</StopIfGoingOnBatteries>',
  '<AllowHardTerminate>true</AllowHardTerminate>',
  '<StartWhenAvailable>true</StartWhenAvailable>',
  '<RunOnlyIfNetworkAvailable>false</RunOnlyIfNetworkAvailable>',
  '<IdleSettings>',
  '  <StopOnIdleEnd>false</StopOnIdleEnd>',
  '  <RestartOnIdle>false</RestartOnIdle>',
  '</IdleSettings>',
  '<AllowStartOnDemand>true</AllowStartOnDemand>',
  '<Enabled>true</Enabled>',
  '<Hidden>false</Hidden>',
  '<RunOnlyIfIdle>false</RunOnlyIfIdle>',
  '<WakeToRun>false</WakeToRun>',
  '<ExecutionTimeLimit>PT5M</ExecutionTimeLimit>',
  '<Priority>5</Priority>',
];

function enabled(...lines: string[]): string[] {
  return ['<Enabled>true</Enabled>', ...lines].map((line) => `      ${line}`);
}

function boundary(at: number): string {
  return `${new Date(at).toISOString().slice(0, 19)}Z`;
}

/** The system's own record of programs that crashed or hung. */
function crashQuery(executable: string): string {
  const mark = executable.includes("'") ? '"' : "'";
  const select = (provider: string, id: number) => {
    const path = `*[System[Provider[@Name='${provider}'] and EventID=${id}]] and *[EventData[Data=${mark}${executable}${mark}]]`;
    return `<Select Path="Application">${escapeXml(path)}</Select>`;
  };
  const selects = `${select('Application Error', 1000)}${select('Application Hang', 1002)}`;
  return `<QueryList><Query Id="0" Path="Application">${selects}</Query></QueryList>`;
}

function quoted(arg: string): string {
  return /[\s"]/.test(arg) ? windowsArgs([arg]) : arg;
}
