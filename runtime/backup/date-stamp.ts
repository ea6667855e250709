/** The local time as "YYYY-MM-DD-HHMM", for the name of a file or folder. */
export function dateStamp(time: number, { seconds = false } = {}): string {
  const at = new Date(time);
  const two = (value: number) => String(value).padStart(2, '0');
  const day = `${at.getFullYear()}-${two(at.getMonth() + 1)}-${two(at.getDate())}`;
  return `${day}-${two(at.getHours())}${two(at.getMinutes())}${seconds ? two(at.getSeconds()) : ''}`;
}
