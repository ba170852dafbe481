/** A deep copy, as JSON would carry it: whoever gets it may change it without harm. */
export function copyOf<Value>(value: Value): Value {
  return value === undefined ? value : JSON.parse(JSON.stringify(value));
}
