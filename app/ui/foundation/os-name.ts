export function osNameOf(platform: string): 'windows' | 'mac' | 'linux' | 'other' {
  if (/^win/i.test(platform)) return 'windows';
  if (/^mac|^darwin$/i.test(platform)) return 'mac';
  return /linux/i.test(platform) ? 'linux' : 'other';
}
