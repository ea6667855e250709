const names: Partial<Record<NodeJS.Platform, string>> = { darwin: 'macOS', linux: 'Linux', win32: 'Windows' };

export function systemName(platform: NodeJS.Platform): string {
  return names[platform] ?? platform;
}
