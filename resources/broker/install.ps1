# Sets up the desktop broker, a Windows service that serves one Windows user of this PC. For Windows PowerShell 5.1.
#   install.ps1 -Check                                        says by its exit code what is there
#   install.ps1 -AppExe X -PromptApp X [-OwnerWindow HANDLE]  asks Windows for administrator rights, and installs
#   install.ps1 -Elevated -UserSid S -AppExe X                installs, with those rights
param(
  [switch]$Check,
  [switch]$Elevated,
  [string]$AppExe,
  [string]$PromptApp,
  [string]$UserSid,
  [long]$OwnerWindow = 0
)
$ErrorActionPreference = 'Stop'

$installed = 0
$missing = 2
$older = 3
$stuck = 4
$otherUser = 5
$noProgram = 6
$noRights = 7
$notRunning = 8
$declined = 1223

$name = 'TamselDesktopBroker'
$program = Join-Path $PSScriptRoot "$name.exe"
# Only administrators write to these two places.
$store = Join-Path ([Environment]::GetFolderPath('ProgramFiles')) $name
$record = "HKLM:\SOFTWARE\$name"

# The app takes the same letters for this build's name.
function Get-Build {
  (Get-FileHash -Algorithm SHA256 -LiteralPath $PSCommandPath).Hash.Substring(0, 16).ToUpperInvariant()
}

function Get-Recorded([string]$what) {
  $values = Get-ItemProperty -LiteralPath $record -ErrorAction SilentlyContinue
  if ($values) { $values.$what }
}

function Get-Broker {
  Get-Service -Name $name -ErrorAction SilentlyContinue
}

function Test-Running {
  $broker = Get-Broker
  $null -ne $broker -and $broker.Status -eq 'Running'
}

function Get-State([string]$sid) {
  if (-not (Get-Broker)) { return $missing }
  $isRunning = Test-Running
  if ((Get-Recorded 'UserSid') -ne $sid) {
    if ($isRunning) { return $otherUser }
    return $missing
  }
  if (-not $isRunning) { return $notRunning }
  if ((Get-Recorded 'Build') -ne (Get-Build)) { return $older }
  $installed
}

# Gives the exit code of the step with administrator rights.
function Request-Install([string]$sid) {
  if (-not (Test-Path -LiteralPath $program -PathType Leaf)) { return $noProgram }
  $start = New-Object System.Diagnostics.ProcessStartInfo
  $start.FileName = $PromptApp
  $start.Arguments = "--broker-elevated --user-sid=$sid"
  $start.Verb = 'runas'
  $start.UseShellExecute = $true
  if ($OwnerWindow -ne 0) {
    $start.ErrorDialog = $true
    $start.ErrorDialogParentHandle = [IntPtr]$OwnerWindow
  }
  try {
    $step = [System.Diagnostics.Process]::Start($start)
  } catch {
    $cause = $_.Exception.GetBaseException()
    if ($cause -is [System.ComponentModel.Win32Exception] -and $cause.NativeErrorCode -eq $declined) { return $declined }
    throw
  }
  [Console]::Out.WriteLine('TAMSEL-ELEVATED')
  [Console]::Out.Flush()
  $step.WaitForExit()
  $step.ExitCode
}

# The service, and whatever it has started on the desktops.
function Stop-Broker {
  $broker = Get-Broker
  if ($broker -and $broker.Status -ne 'Stopped') {
    try {
      $broker.Stop()
      $broker.WaitForStatus('Stopped', [TimeSpan]::FromSeconds(20))
    } catch {
      return $false
    }
  }
  for ($look = 0; $look -lt 20; $look++) {
    if (-not (Get-Process -Name $name -ErrorAction SilentlyContinue)) { return $true }
    Start-Sleep -Milliseconds 250
  }
  $false
}

function Set-Program([string]$command) {
  $service = Get-CimInstance -ClassName Win32_Service -Filter "Name='$name'"
  $answer = Invoke-CimMethod -InputObject $service -MethodName Change -Arguments @{ PathName = $command }
  if ($answer.ReturnValue -ne 0) { throw "Windows did not change the service ($($answer.ReturnValue))." }
}

function Start-Broker {
  try {
    $broker = Get-Broker
    $broker.Start()
    $broker.WaitForStatus('Running', [TimeSpan]::FromSeconds(20))
    $true
  } catch {
    $false
  }
}

# By this key the broker and the app of its user know each other. Nobody else may read it.
function Write-Key([string]$sid) {
  $file = Join-Path $store 'installation.key'
  if ((Test-Path -LiteralPath $file) -and (Get-Recorded 'UserSid') -eq $sid) { return }
  if (Test-Path -LiteralPath $file) { Remove-Item -LiteralPath $file -Force }
  New-Item -ItemType File -Path $file | Out-Null
  $access = New-Object System.Security.AccessControl.FileSecurity
  $access.SetAccessRuleProtection($true, $false)
  foreach ($right in @(@('S-1-5-18', 'FullControl'), @('S-1-5-32-544', 'FullControl'), @($sid, 'Read'))) {
    $who = New-Object System.Security.Principal.SecurityIdentifier $right[0]
    $access.AddAccessRule((New-Object System.Security.AccessControl.FileSystemAccessRule $who, $right[1], 'Allow'))
  }
  [System.IO.File]::SetAccessControl($file, $access)
  $key = New-Object byte[] 32
  $random = [System.Security.Cryptography.RandomNumberGenerator]::Create()
  $random.GetBytes($key)
  $random.Dispose()
  [System.IO.File]::WriteAllBytes($file, $key)
}

function Install-Broker([string]$sid) {
  if (-not (Test-Path -LiteralPath $program -PathType Leaf)) { return $noProgram }
  if ((Get-State $sid) -eq $otherUser) { return $otherUser }

  $build = Get-Build
  $folder = Join-Path $store $build
  $target = Join-Path $folder "$name.exe"
  if (-not (Stop-Broker)) {
    Start-Broker | Out-Null
    return $stuck
  }
  New-Item -ItemType Directory -Path $folder -Force | Out-Null
  Copy-Item -LiteralPath $program -Destination $target -Force
  Write-Key $sid

  $command = "`"$target`" --service"
  $before = $null
  if (Get-Broker) {
    $before = (Get-CimInstance -ClassName Win32_Service -Filter "Name='$name'").PathName
    Set-Program $command
  } else {
    New-Service -Name $name -DisplayName 'Tamsel desktop broker' -BinaryPathName $command -StartupType Automatic | Out-Null
  }
  if (-not (Test-Path -LiteralPath $record)) { New-Item -Path $record | Out-Null }
  Set-ItemProperty -LiteralPath $record -Name 'UserSid' -Value $sid
  Set-ItemProperty -LiteralPath $record -Name 'AppExe' -Value $AppExe
  if (Start-Broker) {
    Set-ItemProperty -LiteralPath $record -Name 'Build' -Value $build
    return $installed
  }
  # The older one goes on.
  if ($before -and $before -ne $command) {
    Set-Program $before
    Start-Broker | Out-Null
  }
  $notRunning
}

$me = [System.Security.Principal.WindowsIdentity]::GetCurrent()
if ($Check) { exit (Get-State $me.User.Value) }
if (-not $Elevated) { exit (Request-Install $me.User.Value) }

$rights = New-Object System.Security.Principal.WindowsPrincipal $me
if (-not $rights.IsInRole([System.Security.Principal.WindowsBuiltInRole]::Administrator)) { exit $noRights }
if ($UserSid -notmatch '^S-1-\d+(-\d+)+$') { exit 1 }
exit (Install-Broker $UserSid)
