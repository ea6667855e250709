/** "America/New_York" as "New York". */
export function zoneCity(zone: string): string {
  return zone.slice(zone.lastIndexOf('/') + 1).replaceAll('_', ' ');
}

/** With what stands before it, since a city's name may be there twice. */
export function zoneLabel(zone: string): string {
  const area = zone.slice(0, Math.max(0, zone.lastIndexOf('/'))).replaceAll('_', ' ');
  return area ? `${zoneCity(zone)} (${area})` : zoneCity(zone);
}
