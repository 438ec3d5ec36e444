import { useEffect, useState } from 'react'

/** Nobody reads a question in less, so a press that comes sooner was meant for what stood there before. */
const READING_MS = 500

/** Whether the question has been there long enough to be answered. For questions that come by themselves. */
export function useReadingTime(questionId: string | undefined): boolean {
  const [readId, setReadId] = useState<string>()
  useEffect(() => {
    const timer = setTimeout(() => setReadId(questionId), READING_MS)
    return () => clearTimeout(timer)
  }, [questionId])
  return questionId !== undefined && readId === questionId
}
