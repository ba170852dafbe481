/** What a server has left out of a reply or given as another type, at whatever depth, is as in `otherwise`. */
export function whole<Reply extends object>(reply: unknown, otherwise: Reply): Reply {
  const given = Object(reply);
  const members = Object.entries(otherwise).map(([name, value]) => [
    name,
    value?.constructor === Object ? whole(given[name], value) : ofSameType(given[name], value),
  ]);
  return { ...given, ...Object.fromEntries(members) };
}

const ofSameType = <Value>(given: unknown, value: Value) =>
  given !== null && typeof given === typeof value ? given : value;
