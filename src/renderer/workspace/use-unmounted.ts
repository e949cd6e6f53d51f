import { type RefObject, useEffect, useRef } from 'react'

/** Tells what ends later whether its component is gone by then. */
export function useUnmounted(): RefObject<boolean> {
  const unmounted = useRef(false)
  useEffect(() => {
    unmounted.current = false
    return () => {
      unmounted.current = true
    }
  }, [])
  return unmounted
}
