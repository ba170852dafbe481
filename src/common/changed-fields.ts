import { type Field, isChanged } from "./draw";

/**
 * Of what a form holds, only the members whose field was changed since it was drawn. All others may have been saved
 * on another device meanwhile.
 */
export function changedOnly<Values extends object>(values: Values, fieldOf: (name: keyof Values) => Field) {
  const names = (Object.keys(values) as (keyof Values)[]).filter((name) => isChanged(fieldOf(name)));
  return Object.fromEntries(names.map((name) => [name, values[name]])) as Partial<Values>;
}
