/** Indicators of a list of yearly cash flows; the first one is that of year 0. */

export const presentValue = (flows: readonly number[], rate: number): number =>
  flows.reduce((total, flow, year) => total + flow / (1 + rate) ** year, 0);

/** The rate at which the present value is zero, by bisection. */
export function irrOf(flows: readonly number[]): number | undefined {
  if (!flows.some((flow) => flow < 0) || !flows.some((flow) => flow > 0)) return undefined;
  let [low, high] = [-0.99, 1];
  while (presentValue(flows, high) > 0 && high < 100) high *= 2;
  if (presentValue(flows, low) * presentValue(flows, high) > 0) return undefined;
  for (let step = 0; step < 200 && high - low >= 1e-7; step++) {
    const middle = (low + high) / 2;
    if (presentValue(flows, low) * presentValue(flows, middle) <= 0) high = middle;
    else low = middle;
  }
  return (low + high) / 2;
}

/** The rate of return when outflows are financed and inflows reinvested at the given rate. */
export function mirrOf(flows: readonly number[], rate: number): number | undefined {
  const years = flows.length - 1;
  const spent = outflowValue(flows, rate);
  const earned = flows.reduce((total, flow, year) => total + Math.max(0, flow) * (1 + rate) ** (years - year), 0);
  return spent > 0 && earned > 0 ? (earned / spent) ** (1 / years) - 1 : undefined;
}

/** The present value of the years with a negative flow, as a positive amount. */
export const outflowValue = (flows: readonly number[], rate: number): number =>
  presentValue(
    flows.map((flow) => Math.max(0, -flow)),
    rate,
  );

/** After how many years the flows have returned what was spent, interpolated within the year. */
export function paybackOf(flows: readonly number[]): number | undefined {
  let total = flows[0] ?? 0;
  for (const [year, flow] of flows.entries()) {
    if (year === 0) continue;
    if (total < 0 && total + flow >= 0) return year - 1 - total / flow;
    total += flow;
  }
  return undefined;
}
