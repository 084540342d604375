/*
 * Draws an edge along the points in its data, with rounded corners and a label near its end.
 */
import { BaseEdge, type Edge, type EdgeProps } from '@xyflow/react'
import { aisle, type Position } from './measures'

export type ErDiagramEdge = Edge<{ points: Position[] }, 'routed'>

const corner = 8

/** A relationship on its way around the cards. */
export function ErLine({ data, label, style, markerEnd }: EdgeProps<ErDiagramEdge>) {
  const points = data!.points
  // At least two points are needed. The label sits half an aisle from the end, on the side the
  // line comes from.
  const [before, end] = [points.at(-2)!, points.at(-1)!]
  const side = Math.sign(before.x - end.x)
  return (
    <BaseEdge
      path={pathOf(points)}
      label={label}
      labelX={end.x + (side * aisle) / 2}
      labelY={end.y - 12}
      style={style}
      markerEnd={markerEnd}
      interactionWidth={0}
    />
  )
}

function pathOf(points: readonly Position[]): string {
  // For 0,0 then 40,0 then 40,100 the turn becomes L32,0Q40,0 40,8. Half of each neighbouring
  // stretch is the limit, so two turns 10 apart get a radius of 5 and do not overlap.
  const turns = points.slice(1, -1).map((point, index) => {
    const [before, after] = [points[index]!, points[index + 2]!]
    const radius = Math.min(corner, distance(before, point) / 2, distance(point, after) / 2)
    const [from, to] = [towards(point, before, radius), towards(point, after, radius)]
    return `L${from.x},${from.y}Q${point.x},${point.y} ${to.x},${to.y}`
  })
  return `M${points[0]!.x},${points[0]!.y}${turns.join('')}L${points.at(-1)!.x},${points.at(-1)!.y}`
}

/**
 * Equals the length only on horizontal or vertical stretches, which towards relies on as well.
 */
const distance = (a: Position, b: Position): number => Math.abs(a.x - b.x) + Math.abs(a.y - b.y)

const towards = (from: Position, to: Position, length: number): Position => ({
  x: from.x + Math.sign(to.x - from.x) * length,
  y: from.y + Math.sign(to.y - from.y) * length,
})
