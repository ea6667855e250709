import { dirname } from 'node:path';
import type { HelperLaunch } from './helper-launch.ts';

/**
 * The file is copied beside the AppImage first, so that a full disk leaves the old one whole. The copy is what gets
 * checked: the download may have lain where others write for days.
 */
const script = `pid=$1 update=$2 sum=$3 target=$4 log=$5; shift 5
is_whole() {
  [ -z "$sum" ] && return
  found=$(sha512sum < "$1") && [ "\${found%% *}" = "$sum" ]
}
note() { echo "$(date '+%Y-%m-%d %H:%M:%S') $1" >> "$log"; }
note "helper started; waiting for the app (pid $pid) to end"
checks=0
while kill -0 "$pid" 2> /dev/null; do
  checks=$((checks + 1))
  if [ "$checks" -gt 90 ]; then
    note 'the app still runs after 45 s; update left for the next try'
    exit 3
  fi
  sleep 0.5
done
note 'app ended; replacing the AppImage'
new=$target.$$
if cp "$update" "$new" && is_whole "$new" && chmod 755 "$new" && mv -f "$new" "$target"; then
  note 'replaced; new version starts'
else
  rm -f "$new"
  note 'replacing failed; the old version starts'
fi
exec "$target" "$@" --updated
`;

interface AppImageUpdate {
  pid: number;
  update: string;
  /** Its SHA-512 in hex. Missing for a build that the person brought. */
  sum?: string;
  /** The running AppImage. */
  target: string;
  log: string;
  /** Which company to start again. */
  args: string[];
}

export function appImageHelper({ pid, update, sum = '', target, log, args }: AppImageUpdate): HelperLaunch {
  return {
    command: '/bin/sh',
    args: ['-c', script, 'tamsel-update', String(pid), update, sum, target, log, ...args],
    cwd: dirname(target),
  };
}
